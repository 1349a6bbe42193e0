import type { Browser, BrowserContextOptions, Page } from 'playwright-core';

/** A browser of its own, signed in with a session's token. */
export async function openSignedIn(
  browser: Browser,
  address: string,
  token = '',
  options: BrowserContextOptions = {},
): Promise<Page> {
  const context = await browser.newContext({ viewport: { width: 1366, height: 768 }, ...options });
  if (token) await context.addCookies([{ name: 'token', value: token, url: new URL(address).origin }]);
  const page = await context.newPage();
  await page.goto(address);
  return page;
}
