import type { Page } from 'playwright-core';

/** Runs in the page; `graphic` is the element, `scene` what is inside it. */
export const inPage = <T>(page: Page, code: string) =>
  page.evaluate<T>(`(async () => {
    const graphic = window.ografComponent, scene = graphic.shadowRoot;
    const moving = () => scene.getAnimations().filter(({ playState, effect, currentTime }) =>
      playState === 'running' && effect.getComputedTiming().endTime - currentTime < 3000);
    const settled = async () => {
      do {
        await Promise.allSettled(moving().map(({ finished }) => finished));
        // What follows a move comes after its promise, and before any other ends: an old text goes, a goal begins to.
        await document.body.animate(null, 1).finished;
      } while (moving().length);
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
