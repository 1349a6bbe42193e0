import type { Page } from 'playwright-core';

/** What a screen reader says by itself: every live region of the page, each time that something in it has changed. */
const LISTEN = `(() => {
  const LIVE = '[role=status], [role=alert], [aria-live]:not([aria-live=off])';
  const news = new Set();
  const say = () => {
    for (const region of news) if (region.textContent.trim()) hear(region.textContent.trim());
    news.clear();
  };
  new MutationObserver((changes) => {
    for (const { target, addedNodes } of changes) {
      const around = (target.parentElement ?? document.body).closest(LIVE) ?? (target.matches?.(LIVE) && target);
      const within = [...addedNodes].flatMap((node) => (node.matches?.('[role=alert]') ? [node] : []));
      for (const region of around ? [around] : within) {
        if (!news.size) queueMicrotask(say);
        news.add(region);
      }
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
