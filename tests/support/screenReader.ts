import type { Page } from 'playwright-core';

/**
 * What a screen reader says by itself: each time that something in a live region has changed, all of the region, or
 * only what is new where it isn't read as a whole.
 */
const LISTEN = `(() => {
  const WHOLE = '[role=status], [role=alert], [aria-live][aria-atomic=true]';
  const elementOf = (node) => (node instanceof Element ? node : node.parentElement);
  const news = new Set();
  const say = () => {
    for (const { textContent } of news) if (textContent.trim()) hear(textContent.trim());
    news.clear();
  };
  new MutationObserver((changes) => {
    for (const { target, type, addedNodes } of changes) {
      const whole = elementOf(target)?.closest(WHOLE);
      const added = type === 'characterData' ? [target] : [...addedNodes];
      // one that comes with its words is silent
      const isLive = (node) =>
        node.ariaLive !== 'off' && /polite|assertive/.test(node.parentElement?.closest('[aria-live]')?.ariaLive);
      const said = whole ? [whole] : added.filter((node) => isLive(node) || node.matches?.('[role=alert]'));
      if (!news.size && said.length) queueMicrotask(say);
      for (const node of said) news.add(node);
    }
  }).observe(document, { subtree: true, childList: true, characterData: true });
})()`;

/** Writes down what is heard at a page that is opened after this. */
export async function listenTo(page: Page): Promise<string[]> {
  const heard: string[] = [];
  await page.exposeFunction('hear', (words: string) => void heard.push(words));
  await page.addInitScript(LISTEN);
  return heard;
}
