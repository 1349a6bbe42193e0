import type { Page } from 'playwright-core';

/** Runs in the page; `graphic` is the element, `scene` what is inside it. */
export const inPage = <T>(page: Page, code: string) =>
  page.evaluate<T>(`(async () => {
    const graphic = window.ografComponent, scene = graphic.shadowRoot;
    const moving = () => scene.getAnimations().filter(({ playState, effect, currentTime }) =>
      playState === 'running' && effect.getComputedTiming().endTime - currentTime < 3000);
    const settled = async () => {
      let known;
      do {
        known = new Set(scene.getAnimations());
        await Promise.allSettled(moving().map(({ finished }) => finished));
        // An old text goes, and a goal begins to, only when the end of a move is told: after its promise, in their order.
        await new Promise((told) => { document.body.animate(null, 1).onfinish = told; });
      } while (scene.getAnimations().some((move) => !known.has(move)));
    };
    ${code}
  })()`);

/** Once nothing moves: texts of which a line begins, ends or stands where its plate is cut off. */
export const TEXTS_OUTSIDE = `
  await settled();
  return [...scene.querySelectorAll('[data-fit]')].filter((text) => {
    if (!text.textContent || text.hidden) return false;
    const plate = (text.closest('.plate') ?? scene.querySelector('.disc:nth-child(3)')), words = document.createRange();
    words.selectNodeContents(text);
    return [...words.getClientRects()].some(({ left, right, top, bottom }) => {
      const middle = (top + bottom) / 2, rise = parseFloat(getComputedStyle(text).fontSize) * 0.36;
      return [left + 2, right - 2].some((x) => [middle - rise, middle + rise].some((y) =>
        !scene.elementsFromPoint(x, y).includes(plate)));
    });
  }).map((text) => text.textContent)`;
