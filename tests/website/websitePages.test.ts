/*
 * Checks a running website in two ways, through a real browser and through plain fetches of its
 * HTML. One server and one browser are started before the tests and shared by both. The first test
 * loads each path at each screen size, 6 × 3 = 18 visits, looking for overflow, script errors,
 * failed responses and foreign requests. The second writes files into the server's folder and
 * expects the downloads page to change without a restart.
 */
import assert from 'node:assert/strict';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { Browser } from 'playwright-core';
import { launchBrowser } from '../support/launchBrowser.ts';
import { startTestServer, type TestServer } from '../support/startTestServer.ts';

const PAGES = ['/', '/features', '/downloads', '/contact', '/login', '/register'];
const SCREENS = [
  { width: 360, height: 740 },
  { width: 1366, height: 768 },
  { width: 1920, height: 1080 },
];

let server: TestServer;
let browser: Browser;
before(async () => {
  [server, browser] = await Promise.all([startTestServer(), launchBrowser()]);
});
after(async () => {
  // Both variables are assigned together once both starts succeed, so after a failed start they
  // are still undefined and `?.` skips them.
  await browser?.close();
  await server?.stop();
});

/** What is read or pressed and lies beyond an edge of the page; pictures may. */
const CUT_OFF = `[...document.querySelectorAll('h1, h2, h3, p, li, a, button, input, textarea, small')]
  .filter((part) => part.checkVisibility() && !part.matches(':disabled, [aria-hidden] *'))
  .filter((part) => {
    const { left, right } = part.getBoundingClientRect();
    return left < 0 || right > document.documentElement.clientWidth || part.scrollWidth > part.clientWidth + 1 && part.clientWidth;
  })
  .map((part) => part.outerHTML.slice(0, 80))`;

test('every page fits every screen, and has all it needs from this server', async () => {
  for (const viewport of SCREENS) {
    const context = await browser.newContext({ viewport, reducedMotion: 'reduce', baseURL: server.url });
    const page = await context.newPage();
    // Filled by the listeners below, which must be attached before the first `goto` to catch that
    // page's own requests.
    const faults: string[] = [];
    page.on('pageerror', ({ message }) => faults.push(message));
    page.on('response', (answer) => answer.status() < 400 || faults.push(`${answer.status()} ${answer.url()}`));
    page.on('request', (request) => request.url().startsWith(server.url) || faults.push(request.url()));
    for (const path of PAGES) {
      await page.goto(path);
      const pictures = await page.locator('img:visible').all();
      // Scrolling makes lazily loaded pictures start loading; `decode()` then waits for each and
      // rejects if it is broken, so layout is measured with pictures in place.
      for (const picture of pictures) {
        await picture.scrollIntoViewIfNeeded();
        await picture.evaluate('(picture) => picture.decode()');
      }
      assert.deepEqual(await page.evaluate(CUT_OFF), [], `${path} at ${viewport.width}`);
      assert.equal(await page.evaluate('document.documentElement.scrollWidth'), viewport.width, path);
    }
    assert.deepEqual(faults, []);
    await context.close();
  }
});

test('says beside a link that its file is not there, until it is', async () => {
  const missingOn = async (path: string) => {
    const html = await (await fetch(server.url + path)).text();
    // `.*` runs to the end of the line and `\s*` crosses the break, so a note counts only when it
    // opens the next non-blank line.
    const links = [...html.matchAll(/download="([^"]+)".*\s*(<small class="missing">)?/g)];
    return { html, missing: links.filter(([, , note]) => note).map(([, file]) => file) };
  };
  const [mac, windows] = ['Torva-Studio-macOS-arm64.dmg', 'Torva-Studio-Windows-x64-Setup.exe'];
  assert.deepEqual((await missingOn('/downloads')).missing, [mac, windows, 'torva-Ostvik.dmg', 'torva-Ostvik.exe']);
  assert.deepEqual((await missingOn('/')).missing, [mac, windows]);

  const folder = join(server.folder, 'dist/app/web/public/downloads');
  // 16 × 4 = 64 hex digits, the length of a SHA-256. It is not the hash of 'installer', so the
  // page can only have it from the `.sha256` file.
  const digest = '0123456789abcdef'.repeat(4);
  await mkdir(folder, { recursive: true });
  for (const file of [mac, 'torva-Ostvik.dmg']) await writeFile(join(folder, file), 'installer');
  await writeFile(join(folder, 'torva-Ostvik.dmg.sha256'), `${digest}  torva-Ostvik.dmg\n`);
  const { html, missing } = await missingOn('/downloads');
  assert.deepEqual(missing, [windows, 'torva-Ostvik.exe']);
  assert.ok(html.includes(`<code>${digest}</code>`));
});
