import type { Browser, BrowserContextOptions, Page } from 'playwright-core';

interface Options extends BrowserContextOptions {
  /** What has to be there before the page loads. */
  prepare?(page: Page): Promise<unknown>;
}

/** A page in a browser of its own, where an account is signed in. */
export async function openSignedIn(
  browser: Browser,
  address: string,
  { Cookie }: { Cookie: string },
  { prepare, ...options }: Options = {},
): Promise<Page> {
  const context = await browser.newContext({ viewport: { width: 1366, height: 768 }, ...options });
  const [name, value] = Cookie.split('=') as [string, string];
  await context.addCookies([{ name, value, url: new URL(address).origin }]);
  const page = await context.newPage();
  await prepare?.(page);
  await page.goto(address);
  return page;
}
