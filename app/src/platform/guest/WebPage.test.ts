/*
 * Drives a real browser through WebBrowser and its pages, against two servers of this computer:
 * one serves the page, the other counts whatever reaches it. Both are shared by the tests, started
 * before them and closed after them. Each test names a browser of its own and closes it at the
 * end, so that no sign-in passes from one test to another.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, before, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import sharp from 'sharp';
import { PATIENCE_MS } from '../../../../tests/support/patience.ts';
import type { GuestPage } from '../DesktopPlatform.ts';
import { WebBrowser } from './WebBrowser.ts';

const PAGE = `<!doctype html><title>Guest</title><body style="margin:0;background:#00f">
<input id="field" style="position:absolute;top:0;left:0;width:200px;height:40px">`;

let outside: Server;
let forbidden: Server;
let reached = 0;
const portOf = (server: Server) => (server.address() as AddressInfo).port;

before(async () => {
  outside = createServer((_request, response) => response.setHeader('Content-Type', 'text/html').end(PAGE));
  forbidden = createServer((_request, response) => {
    reached++;
    // With this header a page may read the answer, so a fetch that came through would show its
    // status instead of 'failed'.
    response.setHeader('Access-Control-Allow-Origin', '*').end();
  });
  // Counts bare connections too: a request on a new connection adds 2, a socket that never asks
  // for anything still adds 1.
  forbidden.on('connection', () => reached++);
  // Without a host they listen on all addresses, so a spelling can't fail merely because nobody
  // listens there.
  await Promise.all([outside, forbidden].map((server) => once(server.listen(0), 'listening')));
});
after(() => {
  for (const server of [outside, forbidden]) {
    server.closeAllConnections();
    server.close();
  }
});

test('a guest is shown and used from outside, and reaches nothing that it may not', async (t) => {
  const refused: string[] = [];
  let refuse = () => {};
  const isRefused = new Promise<void>((resolve) => {
    refuse = resolve;
  });
  const browser = new WebBrowser(`test-${process.pid}`, (_address, port) => port !== portOf(forbidden));
  t.after(() => browser.close());
  const page = browser.openPage({
    width: 640,
    height: 360,
    // False makes WebPage fail the paused request. The promise tells the test when that was asked,
    // as the script that navigates doesn't wait for it.
    onNavigate: (url) => {
      if (!url.endsWith('/forbidden')) return true;
      refuse();
      return false;
    },
  });
  page.on('window-refused', (url) => refused.push(url));
  const home = `http://127.0.0.1:${portOf(outside)}/`;
  await page.load(home);

  const spellings = ['127.0.0.1', 'localhost', '[::1]', '127.0.0.2', '0x7f000001', '[::ffff:127.0.0.1]'];
  const outcomes = await page.run(`Promise.all(${JSON.stringify(spellings)}.flatMap((host) => [
    fetch('http://' + host + ':${portOf(forbidden)}/').then(({ status }) => status, () => 'failed'),
    new Promise((resolve) => {
      const socket = new WebSocket('ws://' + host + ':${portOf(forbidden)}/');
      socket.onopen = () => resolve('open');
      socket.onerror = () => resolve('failed');
    }),
  ]))`);
  // What the page saw goes into the message only; the count kept by the server decides.
  assert.equal(reached, 0, `outcomes: ${outcomes}`);

  // Listens before pictures are asked for, so the first one can't be missed.
  const picture = once(page, 'picture') as Promise<[Buffer]>;
  page.sendPictures(true, 86);
  const { data, info } = await sharp((await picture)[0])
    .raw()
    .toBuffer({ resolveWithObject: true });
  assert.deepEqual([info.width, info.height], [640, 360]);
  // The last three bytes are red, green and blue of the bottom right pixel, which lies outside the
  // field. JPEG is lossy, hence limits instead of exact values.
  assert.ok(data.at(-1)! > 250 && data.at(-3)! < 5, 'the page is blue');

  // The point 20, 20 lies within the field of 200 by 40, so the click gives it the focus that the
  // key needs.
  page.input({ kind: 'mouse', action: 'press', x: 20, y: 20, button: 0, clicks: 1 });
  page.input({ kind: 'mouse', action: 'release', x: 20, y: 20, button: 0, clicks: 1 });
  page.input({ kind: 'key', action: 'press', key: 'a', code: 'KeyA', keyCode: 65, modifiers: 0 });
  // The letter may arrive before or after this script runs: a value already there resolves at
  // once, otherwise the next input event does.
  assert.equal(
    await page.run(
      `new Promise((resolve) => { field.value ? resolve(field.value) : field.oninput = () => resolve(field.value); })`,
    ),
    'a',
  );

  await page.run(`open('/window'); 1`);
  // Nothing is awaited in between: the refusal has to be told before the answer of the script
  // arrives.
  assert.deepEqual(refused, [`${home}window`]);
  await page.run(`location.href = '/forbidden'; 1`);
  await isRefused;
  // The refused address must leave no entry behind, so that one step back from here leads home.
  await page.load(`${home}next`);
  const back = once(page, 'loaded');
  page.back();
  await back;
  assert.equal(page.url, home);
});

test('who signs in on a page is known on the next one, until the browser is closed', async (t) => {
  const browser = new WebBrowser(`test-${process.pid}-memory`, () => true);
  t.after(() => browser.close());
  const open = async () => {
    const page = browser.openPage({ width: 640, height: 360, onNavigate: () => true });
    const picture = once(page, 'picture');
    page.sendPictures(true, 86);
    await page.load(`http://127.0.0.1:${portOf(outside)}/`);
    await picture;
    page.sendPictures(true, 86); // as when it goes to another output
    return page;
  };
  const known = async () => {
    const page = await open();
    const answer = await page.run('document.cookie + localStorage.getItem("user")');
    page.destroy();
    return answer;
  };
  const first = await open();
  await first.run('document.cookie = "signedIn=yes"; localStorage.setItem("user", "Ada"); 1');
  // the browser writes down what a page has said in its own time
  const isKnown = async () => {
    const until = Date.now() + PATIENCE_MS;
    // Cookie and stored name are joined without a gap, hence 'yesAda'. Each try opens a new page
    // and destroys it again, until one knows both or the time is up.
    while ((await known()) !== 'signedIn=yesAda') assert.ok(Date.now() < until, 'the next page knows nobody');
  };
  await isKnown();
  first.destroy();
  await pause(300); // by then no page is left
  await isKnown();

  // A page that leaves without a picture must not take the browser along, or the sign-in is gone.
  // In the first case hardly any time has passed since loading. In the second, 3500 ms are more
  // than the 3000 that WebPage allows, but the time stops counting once pictures are no longer
  // wanted.
  const leavesBeforeItsFirstPicture = async (leave: (page: GuestPage) => void) => {
    const hasty = browser.openPage({ width: 640, height: 360, onNavigate: () => true });
    hasty.sendPictures(true, 86);
    hasty.once('loaded', () => leave(hasty));
    const isClosed = once(hasty, 'closed');
    hasty.load(`http://127.0.0.1:${portOf(outside)}/`).catch(() => {});
    await isClosed;
    await isKnown();
  };
  await leavesBeforeItsFirstPicture((page) => page.destroy()); // for another one
  await leavesBeforeItsFirstPicture((page) => {
    page.sendPictures(false, 86); // for a clip, and another page was played much later
    setTimeout(() => page.destroy(), 3500);
  });

  browser.close();
  // The next page starts a new browser. No cookie is left, and getItem gives null, which joins as
  // the text 'null'.
  assert.equal(await known(), 'null');
});

test('of a page that moved, the last picture shows how it stands', async (t) => {
  const browser = new WebBrowser(`test-${process.pid}-moves`, () => true);
  t.after(() => browser.close());
  const page = browser.openPage({ width: 1920, height: 1080, onNavigate: () => true });
  // Holds promises in the order in which the pictures came, so the last entry is the newest
  // picture even if an older one is decoded later.
  const colours: Promise<number[]>[] = [];
  page.on('picture', (jpeg) =>
    colours.push(
      sharp(jpeg)
        .resize(1, 1)
        .raw()
        .toBuffer()
        .then((pixel) => [...pixel]),
    ),
  );
  page.sendPictures(true, 86);
  await page.load(`http://127.0.0.1:${portOf(outside)}/`);
  // Steps 0 to 59 go from black to rgb(0, 236, 0), and step 60 alone is red. After it nothing
  // changes any more, so red has to come from a picture of the page at rest.
  await page.run(`new Promise((ended) => {
    let step = 0;
    const move = () => {
      document.body.style.background = step === 60 ? '#f00' : 'rgb(0, ' + step * 4 + ', 0)';
      step += 1;
      if (step > 60) ended(1);
      else requestAnimationFrame(move);
    };
    move();
  })`);
  const until = Date.now() + PATIENCE_MS;
  const isRed = async () => {
    // Before the first picture both fall back to 0, which isn't red, and the loop goes on.
    const [red = 0, green = 0] = (await colours.at(-1)) ?? [];
    return red > 200 && green < 50;
  };
  while (!(await isRed())) {
    assert.ok(Date.now() < until, 'an older picture stands');
    await pause(50);
  }
});
