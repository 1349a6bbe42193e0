/*
 * Drives the desktop's browser windows against two small servers, one with the controller page and
 * the output pictures, the other as a site whose path and query choose how it answers. Tests call
 * the desktop from the controller page with `ask`, then read the pictures of an output and reduce
 * each one to the colour of its corner. The program comes from `dist/app`, so it has to be built
 * before. All tests share one controller, one site and the variables `isHeldUp`, `failed` and
 * `reachedLocal`, so each has to leave the outputs empty and the site answering.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, type TestContext, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import express from 'express';
import sharp from 'sharp';
import type { DesktopWindow } from '../../app/src/platform/DesktopPlatform.ts';
import { openPictures } from '../support/webPagePictures.ts';
import { freePort } from '../support/wholeDesktop.ts';

// The desktop with its controller page, its local server, and one site of the wide web.
const home = mkdtempSync(join(tmpdir(), 'torva-browser-'));
// Has to run before the program's modules load. Static imports would be evaluated ahead of this
// line, so those modules are imported dynamically below.
Object.assign(process.env, { HOME: home, TORVA_DESKTOP: 'true' });
/**
 * The code comes from the build while the types come from the sources, so a stale build can
 * disagree with what the compiler checked.
 */
const built = (path: string) => import(new URL(`../../dist/app/${path}`, import.meta.url).href);
const { pageBridge }: typeof import('../../app/page-bridge.ts') = await built('page-bridge.js');
const { Platform }: typeof import('../../app/src/platform/Platform.ts') = await built('src/platform/Platform.js');
const frames: typeof import('../../app/src/browser/frames.ts') = await built('src/browser/frames.js');
const { register }: typeof import('../../app/src/browser/window.ts') = await built('src/browser/window.js');
const { TOOLBAR_PAGE }: typeof import('../../app/src/browser/ActionBrowser.ts') =
  await built('src/browser/ActionBrowser.js');
const { toolbarBridge }: typeof import('../../app/src/browser/toolbar-bridge.ts') = await built(
  'src/browser/toolbar-bridge.js',
);

/**
 * Pure colours, because each channel is later rounded to 0 or 1. Paths that are not listed here
 * are white.
 */
const COLOURS: Record<string, string> = { '/red': '#f00', '/blue': '#00f' };
const platform = await Platform.open(home);
const localApp = express().get(
  '/controller',
  (_request, response) => void response.type('html').send('<title>Controller</title>'),
);
let local: Server;
let site: Server;
let controller: DesktopWindow;
let pages: ReturnType<typeof register>;
/**
 * Counts requests to the local server, but only from the end of `before` on.
 */
let reachedLocal = 0;
/** What became of rows that went off the outputs by themselves. */
let failed: string[] = [];
/** Pages of the site that come only when a test lets them. */
let isHeldUp = false;
const portOf = (server: Server) => (server.address() as AddressInfo).port;
const originOf = (server: Server) => `http://127.0.0.1:${portOf(server)}`;

before(async () => {
  const port = Number(await freePort());
  local = localApp.listen(0, '127.0.0.1');
  frames.serve(local);
  // A colour path gives a page in that colour, `leads` a redirect, and `goes` a page whose script
  // moves on: `/?goes=/film.zip` loads first and then asks for the download.
  site = createServer(async (request, response) => {
    const { pathname, searchParams } = new URL(request.url!, 'http://site');
    // A request held here has already raised the server's `request` event, so a test can tell that
    // the page was asked for while it gets no answer.
    while (isHeldUp) await pause(10);
    if (pathname === '/film.zip') response.setHeader('Content-Disposition', 'attachment');
    if (pathname === '/nothing') response.statusCode = 204;
    const elsewhere = searchParams.get('leads');
    if (elsewhere) response.setHeader('Location', elsewhere).statusCode = 302;
    response.setHeader('Content-Type', 'text/html');
    // Without `goes` this becomes the word null, and the script in the page does nothing.
    const links = JSON.stringify(searchParams.get('goes'));
    response.end(`<title>Site</title><body style="background:${COLOURS[pathname] ?? '#fff'}">
      <script>if (${links}) location.href = ${links};</script>`);
  }).listen(port, '127.0.0.1');
  await Promise.all([once(local, 'listening'), once(site, 'listening')]);
  // Compares whole origins, so another name for the same computer, such as localhost, does not
  // count as the local app here.
  const isLocalAppUrl = (url: string) => URL.canParse(url) && new URL(url).origin === originOf(local);
  const onFailed = (row: string, says: string) => void failed.push(`${row} ${says}`);
  const serverPort = () => portOf(local);
  // The controller is handed over as a function because its window opens only on the next line.
  pages = register({ platform, controllerWindow: () => controller, isLocalAppUrl, serverPort, onFailed });
  controller = platform.openWindow({ width: 800, height: 600, title: 'Controller', bridge: pageBridge });
  await controller.load(`${originOf(local)}/controller`);
  // `rows` collects in the page what the desktop reports about the live row. The closing 1 makes
  // `run` give back a number instead of whatever the subscription returns.
  await controller.run('rows = []; torvaDesktop.onLiveActionBrowserRow((row) => rows.push(row)); 1');
  // Added after the controller page has loaded, so that its own request is not counted.
  local.on('request', () => {
    reachedLocal += 1;
  });
});
after(async () => {
  frames.close();
  await platform.close();
  for (const server of [local, site]) {
    // `close` alone would wait for connections that are still open, such as those kept alive.
    server.closeAllConnections();
    server.close();
  }
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

/** Calls the desktop the way the controller page does; gives what was refused as its message. */
const ask = (member: string, ...values: unknown[]) =>
  controller.run(`torvaDesktop.${member}(...${JSON.stringify(values)}).then((answer) => answer ?? null, String)`);
/**
 * Gives the key of the row on air, or null when there is none, as `ask` turns undefined into null.
 */
const liveRow = () => ask('getLiveActionBrowserRow');

/** The next picture of an output that `fits`, with its priority; an empty packet gives null. */
async function picture(output: number, fits: (rgb: number[] | null, priority: number) => boolean): Promise<void> {
  // Each call has a channel of its own, so several waits can run side by side, also on the same
  // output.
  const { channel, next } = openPictures(originOf(local), output);
  // Pictures that don't fit are dropped without limit; a wait for something that never shows does
  // not end.
  for (;;) {
    const { jpeg, priority } = await next();
    if (fits(await cornerOf(jpeg), priority)) break;
  }
  channel.close();
}

async function cornerOf(jpeg: Buffer): Promise<number[] | null> {
  if (jpeg.length === 0) return null;
  const { data, info } = await sharp(jpeg).raw().toBuffer({ resolveWithObject: true });
  assert.deepEqual([info.width, info.height], [1920, 1080]);
  // Takes the first pixel only and rounds away the losses of JPEG: 254, 0, 0 becomes 1, 0, 0.
  return [...data.subarray(0, 3)].map((value) => Math.round(value / 255));
}

/**
 * Compares the joined digits, so red is `100`. An empty packet matches no colour and has to be
 * tested as null.
 */
const shows = (colour: string) => (rgb: number[] | null) => rgb?.join('') === colour;

test('a live page goes to its output, to another one, and off', async () => {
  const row = { rowKey: 'row A', target: '1', live: true, url: `${originOf(site)}/red` };
  assert.equal(await ask('openActionBrowser', row), true);
  // A row that was given no priority comes with -1.
  await picture(1, (rgb, priority) => shows('100')(rgb) && priority === -1);
  await picture(2, (rgb) => rgb === null);
  assert.equal(await liveRow(), 'row A');

  await ask('setActionBrowserPriority', 'row A', 5);
  await picture(1, (rgb, priority) => shows('100')(rgb) && priority === 5);
  // The page that is already open is also sent to the second output, without being opened again.
  await ask('setActionBrowserTarget', 'row A', 'both');
  await Promise.all([picture(1, shows('100')), picture(2, shows('100'))]);
  // Refused although this row is not to go live, because row A is on the air. `ask` gives the
  // error as text, so nothing throws here.
  assert.match(
    String(await ask('openActionBrowser', { ...row, rowKey: 'row B', live: false })),
    /Stop the live Web Browser row/,
  );

  // The same row with another address is accepted and replaces its own page.
  await ask('openActionBrowser', { ...row, url: `${originOf(site)}/blue` });
  await picture(1, shows('001'));
  await ask('stopActionBrowser', 'row A');
  await picture(1, (rgb) => rgb === null);
  // The row is gone both when the desktop is asked and in the last report that the controller page
  // received.
  assert.deepEqual([await liveRow(), await controller.run('rows.at(-1)')], [null, null]);
});

/**
 * The same digits that `watch` collects, so whole sequences can be compared. White would be `111`
 * and make a comparison fail.
 */
const [nothing, red, blue] = ['', '100', '001'];

/** Watches an output; gives what it shows until it comes to a colour, without repetitions. */
async function watch(output: number): Promise<(last: string) => Promise<string[]>> {
  const seen: string[] = [];
  let isOver = false;
  // The test function serves as an observer here: it notes each change of colour and refuses every
  // picture until `isOver` is set, which keeps the channel open.
  void picture(output, (rgb) => {
    const colour = rgb?.join('') ?? nothing;
    if (seen.at(-1) !== colour) seen.push(colour);
    return isOver;
  });
  // Returns only after the first picture, so the state before the change is the first entry.
  while (!seen.length) await pause(10);
  return async (last) => {
    while (seen.at(-1) !== last) await pause(10);
    // The channel closes with the next picture after this, not at once.
    isOver = true;
    return seen;
  };
}

test('an output shows neither white nor nothing while a page comes in place of another', async () => {
  const row = { rowKey: 'row F', target: '1', live: true, url: `${originOf(site)}/red` };
  /** Opens a page that the site holds back until everybody could have looked at the outputs. */
  const openSlowly = async (wanted: object) => {
    isHeldUp = true;
    // Listens before the page is opened, or the request could come and go unseen.
    const asked = once(site, 'request');
    await ask('openActionBrowser', { ...row, ...wanted });
    await asked;
    // While the site still holds its answer, this gives a white or empty picture time to reach the
    // outputs, where `watch` would note it.
    await pause(100);
    isHeldUp = false;
  };
  let first = await watch(1);
  await openSlowly({});
  assert.deepEqual(await first(red), [nothing, red]);
  assert.equal(await liveRow(), 'row F');

  first = await watch(1);
  await openSlowly({ url: `${originOf(site)}/blue` });
  // Red has to stay until blue is there. White or nothing in between would be a third entry.
  assert.deepEqual(await first(blue), [red, blue]);

  let second = await watch(2);
  // Names both outputs for row F while its new page is still loading. The blue page on output 1
  // must not use that to appear on output 2, which has to go straight from nothing to red.
  pages.follow({ command: { itemId: 'row F', template: '' }, outputs: [1, 2], since: 0, isLoading: true });
  await openSlowly({ target: 'both' });
  assert.deepEqual(await second(red), [nothing, red], 'the page before comes nowhere else');
  await ask('openActionBrowser', { ...row, url: `${originOf(site)}/blue` });
  await picture(1, shows(blue));

  first = await watch(1);
  second = await watch(2);
  // Nothing loads here, so output 2 takes over the blue page as it stands.
  await ask('setActionBrowserTarget', 'row F', 'both');
  assert.deepEqual(await second(blue), [nothing, blue]);

  second = await watch(2);
  // Another live row takes the place of row F, which was on both outputs. Output 1 becomes empty,
  // and output 2 changes from blue to red without a gap.
  await openSlowly({ rowKey: 'row G', target: '2' });
  assert.deepEqual(await first(nothing), [blue, nothing]);
  assert.deepEqual(await second(red), [blue, red]);

  second = await watch(2);
  // Nothing is expected to listen on port 1, so the page fails. The red page it was to replace
  // does not stay, and no row is live afterwards.
  await ask('openActionBrowser', { ...row, target: '2', url: 'http://127.0.0.1:1/' });
  assert.deepEqual(await second(nothing), [red, nothing]);
  assert.equal(await liveRow(), null);
});

/** The window with a row's preview. It may have loaded before the controller hears that it is open. */
async function openPreview({ mock }: TestContext, rowKey: string, address: string): Promise<DesktopWindow> {
  // Keeps the real function, which the replacement below calls with `platform` as its `this`.
  const { openWindow } = platform;
  const loaded = new Promise<DesktopWindow>((resolve) => {
    mock.method(platform, 'openWindow', (...options: Parameters<typeof openWindow>) => {
      const window = openWindow.apply(platform, options);
      // The listener is attached in the same step that opens the window, before any event can be
      // raised. `once` returns the window itself.
      return window.once('loaded', () => resolve(window));
    });
  });
  await ask('openActionBrowser', { rowKey, target: '2', url: originOf(site) + address });
  return loaded;
}

/** Goes to an address, and waits until the toolbar has said this, however briefly; also only after it has loaded something. */
const saysAt = (window: DesktopWindow, address: string, text: RegExp, { afterLoading = false } = {}) =>
  window.run(`new Promise((said) => {
    const status = document.querySelector('output');
    let counts = ${!afterLoading};
    new MutationObserver((_, watch) => {
      counts ||= status.textContent === 'Loading…';
      if (!counts || !${text}.test(status.textContent)) return;
      watch.disconnect();
      said();
    }).observe(status, { childList: true });
    address.value = '${address}';
    document.forms[0].requestSubmit();
  })`);

/**
 * Script for the page: reads the canvas pixel at 9, 9 as text. Red reads `254,0,0,255`, since the
 * picture went through JPEG and alpha is full.
 */
const corner = `document.querySelector('canvas').getContext('2d').getImageData(9, 9, 1, 1).data.join()`;

test('the operator sees a preview with its controls, and closing its window ends it', async (t) => {
  const window = await openPreview(t, 'row C', '/red');
  const sees = (colour: string) =>
    window.run(
      `new Promise((seen) => { const look = () => ${corner} === '${colour}' ? seen() : setTimeout(look, 50); look(); })`,
    );
  await sees('254,0,0,255');

  await saysAt(window, `${originOf(local)}/controller`, /local Torva control server cannot be opened/);
  await saysAt(window, 'file:///etc/passwd', /Enter an HTTP or HTTPS address/);
  // An empty status means success, but the disappearing error from the step before could match as
  // well. It therefore counts only after Loading… was seen.
  await saysAt(window, `${originOf(site)}/blue`, /^$/, { afterLoading: true });
  await sees('0,0,254,255');

  window.destroy();
  assert.equal(await ask('setActionBrowserTarget', 'row C', 'nowhere'), null, 'nobody holds the row any more');
});

test('of two pictures the preview keeps the later one, also when that is ready first', async () => {
  // Opens the toolbar page by itself, without a row behind it, so that the test alone decides
  // which pictures arrive.
  const window = platform.openWindow({ width: 800, height: 600, title: 'Preview', bridge: toolbarBridge });
  await window.load(TOOLBAR_PAGE);
  // Holds back the first decoded picture until the second has been handed over and a timer has
  // run. Blue arrives first but is ready last; if the page painted in order of readiness, blue
  // would cover red.
  await window.run(`{
    const decode = createImageBitmap;
    let arrived = 0;
    let goOn;
    const isLaterPainted = new Promise((painted) => { goOn = painted; });
    window.areBothPainted = new Promise((painted) => {
      createImageBitmap = async (picture) => {
        const isFirst = ++arrived === 1;
        const bitmap = await decode(picture);
        if (isFirst) await isLaterPainted;
        setTimeout(isFirst ? painted : goOn);
        return bitmap;
      };
    });
    0; // else this waits for both
  }`);
  for (const background of ['#00f', '#f00']) {
    const picture = sharp({ create: { width: 64, height: 36, channels: 3, background } });
    window.send('action-browser:picture', await picture.jpeg().toBuffer());
  }
  // Read after both pictures had their turn to be painted, so red is what remains and not just
  // what came first.
  assert.equal(await window.run(`areBothPainted.then(() => ${corner})`), '254,0,0,255');
  window.destroy();
});

/** Opens a page that can't load. The controller is told when it is to come on the air, and when it is off again. */
async function openInVain(row: object): Promise<void> {
  await controller.run('rows = []; 1');
  await ask('openActionBrowser', row);
  // Two reports are awaited: the row that is to go live, then null when it has failed.
  while (Number(await controller.run('rows.length')) < 2) await pause(50);
  assert.equal(await liveRow(), null);
}

test('a page that failed comes on the air once it has loaded', async () => {
  const url = `${originOf(site)}/blue`;
  const row = { rowKey: 'row D', target: '1', live: true, url };
  const { port } = site.address() as AddressInfo;
  // Ends idle connections too, or closing would wait for them. The port was noted before, because
  // the same address has to work again later.
  site.closeAllConnections();
  await new Promise((closed) => site.close(closed));
  await openInVain(row);
  // Watches for white from before the second try, since an error page or blank page of the browser
  // would show that way.
  const white = picture(1, shows('111')).then(() => 'the browser’s own page');
  await once(site.listen(port, '127.0.0.1'), 'listening');
  await ask('openActionBrowser', row);
  // The wait for blue gives undefined and the one for white a text, so the comparison fails if
  // white came first.
  assert.equal(await Promise.race([white, picture(1, shows('001'))]), undefined);
  await ask('stopActionBrowser', 'row D');
});

test('links for other programs and downloads leave the toolbar at rest', async (t) => {
  const window = await openPreview(t, 'row E', '/links');
  // Every address here must first show Loading… and then come to the expected text; a status that
  // stays at Loading… would hold the test.
  const restsAfter = (address: string, text: RegExp) =>
    saysAt(window, originOf(site) + address, text, { afterLoading: true });
  await restsAfter('/?goes=mailto:a@b.c', /Enter an HTTP or HTTPS address/);
  // Once a script in a page leads to the download, once the address itself is the download.
  for (const address of ['/?goes=/film.zip', '/film.zip']) await restsAfter(address, /^$/);

  await saysAt(window, `${originOf(site)}/blue`, /^$/, { afterLoading: true });
  // The preview already holds row E and has moved on to blue. Going live shows what stands in that
  // window, not the white page whose address is passed here.
  await ask('openActionBrowser', { rowKey: 'row E', target: '2', live: true, url: `${originOf(site)}/links` });
  await picture(2, shows(blue));
  // The download brings no new page, so the blue one has to stay on the output.
  await restsAfter('/film.zip', /^$/);
  await picture(2, shows(blue));
  assert.equal(await liveRow(), 'row E', 'what shows stays on air');
  window.destroy();
});

test('an address that gives no page fails, also in place of a page that stands, and comes once it gives one', async ({
  mock,
}) => {
  // The real timer, taken before the replacement; otherwise `impatient` would call itself.
  const begin = setTimeout;
  const row = (rowKey: string, path: string) => ({ rowKey, target: '1', live: true, url: originOf(site) + path });
  // A download, an answer without content, a redirect to another program and a redirect to the
  // controller page: none of them gives a page to show.
  const addresses = ['/film.zip', '/nothing', '/?leads=mailto:a@b.c', `/?leads=${originOf(local)}/controller`];
  for (const address of [...addresses, '/blue']) {
    // Each round ends with an empty output, so a standing page is put there again for the next
    // address to replace.
    await ask('openActionBrowser', row('row H', '/red'));
    await picture(1, shows(red));
    const output = await watch(1);
    failed = [];
    // Set only after red shows, so that just the request for blue goes unanswered.
    isHeldUp = address === '/blue';
    // Shortens the wait of 30,000 ms to 500 and leaves all other timers as they are.
    const impatient = (end: () => void, ms?: number) => begin(end, ms === 30_000 ? 500 : ms);
    if (isHeldUp) mock.method(globalThis, 'setTimeout', impatient as typeof setTimeout);
    await ask('openActionBrowser', row('row I', address));
    assert.deepEqual(await output(nothing), [red, nothing], address);
    mock.restoreAll();
    const why = isHeldUp ? 'it does not answer' : 'its address gives no page';
    // Exactly one failure is reported, for the new row. Row H, which it replaced, is not reported
    // and does not come back.
    assert.deepEqual([failed, await liveRow()], [[`row I did not load: ${why}`], null]);
  }
  isHeldUp = false;
  // The address that went unanswered works as soon as the site replies, so the failure has left
  // nothing behind that blocks the row.
  await ask('openActionBrowser', row('row I', '/blue'));
  await picture(1, shows(blue));
  await ask('stopActionBrowser', 'row I');
});

test('a guest never reaches the local server, and nobody but the controller opens one', async () => {
  reachedLocal = 0;
  const port = portOf(local);
  // Other ways to write an address of this computer. None has the origin that `isLocalAppUrl`
  // compares with, so they have to be stopped by something else.
  for (const host of ['127.0.0.2', 'localhost', '[::ffff:127.0.0.1]', '0.0.0.0']) {
    await openInVain({ rowKey: host, target: '1', live: true, url: `http://${host}:${port}/controller` });
  }
  // Each page has already been reported as off by now, so a request it made would have been
  // counted.
  assert.equal(reachedLocal, 0);

  // Has the same bridge and loads the same page as the controller. Only the window differs, so the
  // refusal has to depend on which window asks.
  const stranger = platform.openWindow({ width: 400, height: 300, title: 'Other', bridge: pageBridge });
  await stranger.load(`${originOf(local)}/controller`);
  const answer = await stranger.run(`torvaDesktop.openActionBrowser({}).catch(String)`);
  assert.match(String(answer), /Only the Torva controller can open the Action Browser/);
  stranger.destroy();
});
