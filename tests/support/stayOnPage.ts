import type { Page } from 'playwright-core';

/** Closes a page that asks first, and stays. Until the page has gone on, the browser overlooks the next closing. */
export async function stayOnPage(page: Page): Promise<void> {
  const asked = page.waitForEvent('dialog').then((question) => question.dismiss());
  await Promise.all([asked, page.close({ runBeforeUnload: true })]);
  await page.evaluate('');
}
