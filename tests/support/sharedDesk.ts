/*
 * Sets up one desk server and one browser for tests in which several controllers work on the same
 * rundown. Pages are opened against that server, changes are made through them or straight through
 * its API, and settled then compares what the pages show with what the server holds. The small
 * helpers at the end find and press things on such a page. Whoever opens a desk has to close it,
 * which ends both browser and server.
 */
import assert from 'node:assert/strict';
import { setTimeout } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import type { Page } from 'playwright-core';
import { type OpenRundown, type PlaylistItem, titleOf } from '../../app/shared/rundown.ts';
import { postJson } from './accounts.ts';
import type { SavedRundown } from './Diary.ts';
import { launchBrowser } from './launchBrowser.ts';
import { startDesk } from './startDesk.ts';

/** A desk at which several people sit, each with a browser window of his own. */
export async function openSharedDesk() {
  const { server, operator } = await startDesk();
  const browser = await launchBrowser();

  // A new context for each page keeps cookies and storage apart, as between two people's
  // computers. Whatever prepare installs, such as routes or init scripts, is there before the
  // first request; the page is returned once its first content shows.
  async function open(path: string, prepare?: (page: Page) => Promise<unknown>): Promise<Page> {
    const page = await (await browser.newContext({ viewport: { width: 1366, height: 768 } })).newPage();
    await prepare?.(page);
    await page.goto(server.url + path);
    await page.locator('.run :is(li, .empty), .week').first().waitFor();
    return page;
  }

  const get = async <T>(path: string) => (await (await fetch(`${server.url}/api/${path}`)).json()) as T;
  const post = (path: string, body: object) => postJson(`${server.url}/api/${path}`, body);

  async function book(startTime: string, playlist: object[]): Promise<void> {
    // The Swedish locale writes a date as 2025-03-09, by the local calendar; toISOString would
    // give the UTC day, which differs around midnight.
    const dateKey = new Date().toLocaleDateString('sv');
    await post('playlist-scheduler/block', { dateKey, slot: 36, startTime, name: 'News', playlist });
  }

  async function savedRundowns(): Promise<SavedRundown[]> {
    const files = await get<string[]>('playlist/files');
    const { titles } = await get<OpenRundown>('playlist/open');
    return Promise.all(
      files.map(async (file) => {
        const { playlist } = await get<{ playlist: SavedRundown['rows'] }>(
          `playlist/load?file=${encodeURIComponent(file)}`,
        );
        return { file, title: titleOf(file, titles), rows: playlist };
      }),
    );
  }

  /** Waits until the controllers show what the server has, to the last word. */
  async function settled(...controllers: Page[]): Promise<void> {
    // Tries 300 times, 100 ms apart, so for at least half a minute. The last try ends in an
    // assertion, which fails with both versions side by side.
    for (let tries = 1; ; tries += 1) {
      const { file, titles, playlist } = await get<OpenRundown & { playlist: PlaylistItem[] }>('playlist/open');
      // Has to be built just as shownOn reads a line: id 7 with the fields "Ann" and "Lee" gives
      // "7 AnnLee" on both sides.
      const rows = playlist.map(({ id, f0 = '', f1 = '' }) => `${id} ${f0}${f1}`);
      const stored = [file ? titleOf(file, titles) : 'New rundown', ...rows];
      const shown = await Promise.all(controllers.map(shownOn));
      if (shown.every((each) => isDeepStrictEqual(each, stored))) return;
      if (tries === 300) assert.deepEqual(shown, [stored]);
      await setTimeout(100);
    }
  }

  async function close(): Promise<void> {
    await browser.close();
    await server.stop();
  }

  return { server, operator, browser, open, get, post, book, savedRundowns, settled, close };
}

export const title = (page: Page) => page.locator('.name .menu');
export const files = (page: Page) => title(page).click();
export const row = (page: Page, text: string) => page.locator('.run li', { hasText: text });

/** Presses something, and waits until the server has answered that. */
export const answered = (page: Page, address: RegExp, press: () => Promise<unknown>) =>
  Promise.all([page.waitForResponse(address), press()]);

/** The rundown as a page shows it: its name, and a line for each row. */
const shownOn = async (page: Page) => [
  await title(page).innerText(),
  ...(await page
    .locator('.run li')
    .evaluateAll((lines) =>
      lines.map((line) => `${line.getAttribute('data-key')} ${line.querySelector('.txt')?.textContent}`),
    )),
];
