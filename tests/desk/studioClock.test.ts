/*
 * Opens the studio clock in two browser pages whose own time is wrong in opposite directions, and
 * checks that both tick together and show the right time and date. A script placed in each page
 * falsifies its time, notes in `shown` when each text first appeared and in `delays` how long each
 * fetch took. The test reads these again and again until they fit. Its loops have no limit, so a
 * clock that never gets it right keeps the test running instead of failing an assertion.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import type { Browser, Page } from 'playwright-core';
import { launchBrowser } from '../support/launchBrowser.ts';
import { startTestServer, type TestServer } from '../support/startTestServer.ts';

/**
 * The odd 400 ms matter: clocks that trusted their computers would change seconds at .6 and .4 of
 * a true second, 200 ms apart, and not just show wrong minutes.
 */
const WRONG_BY = 61_400;
/** Two clocks side by side that differ by more are seen to. */
const TOGETHER_MS = 40;

let server: TestServer;
let browser: Browser;
before(async () => {
  server = await startTestServer();
  browser = await launchBrowser();
});
// Either may be missing if `before` failed halfway, and the other must still be closed.
after(async () => {
  await browser?.close();
  await server?.stop();
});

/** A clock on a computer whose own time is wrong, which notes in true time when it shows each second. */
async function hangUp(path: string, wrongBy: number): Promise<Page> {
  const page = await browser.newPage({ viewport: { width: 1280, height: 720 } });
  // Runs before the page's own scripts, so these never meet the true time. Only `timeOrigin` and
  // `Date` are shifted; `performance.now()` stays as it is, so the saved origin plus it gives true
  // time. `??=` keeps the first moment of each text, as later changes in the page would otherwise
  // overwrite it.
  await page.addInitScript(`{
    const trueOrigin = performance.timeOrigin;
    Object.defineProperty(performance, 'timeOrigin', { value: trueOrigin + ${wrongBy} });
    const trueDate = Date;
    Date = class extends trueDate {
      constructor(...values) { super(...(values.length ? values : [trueDate.now() + ${wrongBy}])); }
      static now() { return trueDate.now() + ${wrongBy}; }
    };
    self.delays = [];
    const trueFetch = fetch;
    fetch = async (...asked) => {
      const askedAt = performance.now();
      const answer = await trueFetch(...asked);
      delays.push(performance.now() - askedAt);
      return answer;
    };
    self.shown = {};
    new MutationObserver(() => {
      const text = document.getElementById('time')?.textContent;
      if (text) shown[text] ??= trueOrigin + performance.now();
    }).observe(document, { subtree: true, childList: true, characterData: true });
  }`);
  const answer = await page.goto(server.url + path);
  assert.equal(answer?.status(), 200);
  return page;
}

const shownOn = (page: Page) => page.evaluate<Record<string, number>>('shown');
/** By so much a clock may be slow: what the server said last took as long to arrive. */
const delayOn = (page: Page) => page.evaluate<number>('Math.max(...delays.slice(-5))');

test("clocks show the server's time and tick together, whatever their computers think", async () => {
  const clocks = await Promise.all([hangUp('/studioclock', WRONG_BY), hangUp('/studioclock/', -WRONG_BY)]);
  for (;;) {
    const [one, other] = (await Promise.all(clocks.map(shownOn))) as [Record<string, number>, Record<string, number>];
    const delay = Math.max(...(await Promise.all(clocks.map(delayOn))));
    // A second that the other clock has not shown is compared with 0, which puts it far beyond the
    // limit. With delays of 12 and 25 ms the limit is 65 ms, and three seconds have to stay below
    // it.
    const apart = Object.keys(one).map((second) => Math.abs(one[second]! - (other[second] ?? 0)));
    if (apart.filter((ms) => ms < TOGETHER_MS + delay).length > 2) break;
  }
  // Rounds to the nearest second, so a text that appeared at 10:00:04.970 or at 10:00:05.030 has
  // to read 10:00:05.
  const isTrue = ([second, moment]: [string, number]) =>
    second === new Date(Math.round(moment / 1000) * 1000).toLocaleTimeString('en-GB');
  // a busy computer shows some seconds late
  while (!Object.entries(await shownOn(clocks[0]!)).some(isTrue));
  const date = { weekday: 'long', day: 'numeric', month: 'long', year: 'numeric' } as const;
  // Worked out anew in each round, so that a run across midnight still ends.
  const today = () => new Date().toLocaleDateString('en-GB', date);
  while ((await clocks[0]!.locator('#date').innerText()) !== today());
});
