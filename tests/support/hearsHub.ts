import type { Page } from 'playwright-core';

/** To be asked before the page is opened. Done when it is in its rooms, and hears what is sent there. */
export async function hearsHub(page: Page): Promise<void> {
  const channel = await page.waitForEvent('websocket');
  await channel.waitForEvent('framereceived', ({ payload }) => String(payload).startsWith('40'));
}
