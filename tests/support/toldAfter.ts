import type { Dialog, Page } from 'playwright-core';

/** What the page says in the end in a box of the browser's own; its questions before that are answered with yes. */
export async function toldAfter(page: Page, act: () => Promise<unknown>): Promise<string> {
  const answer = (box: Dialog) => box.accept();
  page.on('dialog', answer);
  const [told] = await Promise.all([page.waitForEvent('dialog', (box) => box.type() === 'alert'), act()]);
  page.off('dialog', answer);
  return told.message();
}
