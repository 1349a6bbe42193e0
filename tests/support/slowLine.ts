import { setTimeout } from 'node:timers/promises';
import type { Page } from 'playwright-core';

/** For pages that are to read something late; a service worker would read it by itself. */
export const ON_SLOW_LINE = { serviceWorkers: 'block' } as const;

/** What the page reads at this address comes a second late. */
export const slowLine = (page: Page, address: string | RegExp) =>
  page.route(address, async (route) => {
    if (route.request().method() !== 'GET') return route.fallback();
    const response = await route.fetch();
    await setTimeout(1000);
    await route.fulfill({ response });
  });
