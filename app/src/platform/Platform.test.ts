/*
 * Drives a real browser through one shared platform, with a small local HTTP server supplying the
 * pages. The `before` hook starts the server, then opens the platform on a temporary folder;
 * `after` undoes this. The tests share that platform and its browser, so a window left open by one
 * shows up in the count that another makes. Conditions inside a page are checked by running script
 * there with `window.run`, which waits for promises and hands back the result.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { after, before, test } from 'node:test';
import { openSandbox } from '../../../tests/support/openSandbox.ts';
import { WINDOW_HELD } from '../../shared/desktop.ts';
import type { DesktopWindow, PageBridge, Sender } from './DesktopPlatform.ts';
import { Platform } from './Platform.ts';

const bridge: PageBridge = {
  name: 'desktop',
  members: [
    (link) => ({
      echo: (...values: unknown[]) => link.request('copy-text', ...values),
      hear: (take: (frame: object) => void) => link.on('ndi:frame', take),
    }),
  ],
};

const folder = mkdtempSync(path.join(tmpdir(), 'torva-platform-'));
let platform: Platform;
let server: Server;
let origin: string;

before(async () => {
  server = createServer((request, response) => {
    // Only the root page carries a frame, so `frames[0]` exists there and nowhere else.
    const frame = request.url === '/' ? '<iframe src="/inside"></iframe>' : '';
    response.setHeader('Content-Type', 'text/html').end(`<title>${request.url}</title>${frame}`);
  }).listen(0, '127.0.0.1');
  // Port 0 lets the system pick a free port, so the address can be read only once the server
  // listens.
  await once(server, 'listening');
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  openSandbox(folder);
  platform = await Platform.open(folder);
});

after(async () => {
  // The browser keeps its profile inside the folder, so it has to end before the folder is
  // removed.
  await platform.close();
  server.closeAllConnections();
  server.close();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});

const openWindow = (options = {}): DesktopWindow =>
  platform.openWindow({ width: 800, height: 600, title: 'Test', bridge, ...options });

test('a page asks through its bridge; the sender is who the browser says', async () => {
  const senders: Sender[] = [];
  platform.handle('copy-text', (from, ...values) => {
    senders.push(from);
    if (values[0] === 'refuse') throw Object.assign(new Error('Not for you'), { code: 'REFUSED' });
    return values;
  });
  const window = openWindow();
  await window.load(`${origin}/`);

  // The page sends a claim about its address as plain data. The view starts at the second float,
  // so only the bytes of 2.0 may arrive: 0, 0, 0, 64 in little-endian order, without the four
  // bytes of 1.0 that share its buffer.
  const echoed = await window.run(`desktop.echo({ url: 'https://elsewhere' }, new Float32Array([1, 2]).subarray(1))
    .then(([claim, bytes]) => [claim.url, bytes instanceof Uint8Array, ...bytes])`);
  assert.deepEqual(echoed, ['https://elsewhere', true, 0, 0, 0, 64]);
  assert.deepEqual([senders[0]?.window, senders[0]?.url], [window, `${origin}/`]);
  assert.deepEqual(await window.run(`desktop.echo('refuse').catch(({ message, code }) => [message, code])`), [
    'Not for you',
    'REFUSED',
  ]);

  // The closing `1` is the result of the script. Without it the result would be the promise
  // itself, and `run` would wait for a frame that is sent only afterwards.
  await window.run(`globalThis.heard = new Promise((resolve) => desktop.hear(resolve)); 1`);
  window.send('ndi:frame', { sequence: 1, xres: 1, yres: 1, data: Buffer.from([7, 8]) });
  assert.deepEqual(await window.run(`heard.then(({ data }) => [...data])`), [7, 8]);

  const inside = 'frames[0]';
  const found = await window.run(`[typeof ${inside}.desktop, typeof ${inside}.desktopLink, typeof desktopLink]`);
  assert.deepEqual(found, ['undefined', 'undefined', 'undefined'], 'neither a frame nor the page reaches the browser');
  window.destroy();
});

test('a page goes and opens windows only where it may', async () => {
  const asked: string[] = [];
  let onOpened: (window: DesktopWindow) => void;
  const opened = new Promise<DesktopWindow>((resolve) => {
    onOpened = resolve;
  });
  const window = openWindow({
    // Returning false keeps the window where it is, which the last check of `window.url` confirms
    // for `/login`.
    onNavigate: (url: string) => !url.endsWith('/login'),
    onOpenWindow: (url: string) => {
      asked.push(url);
      return url.startsWith(origin) ? { title: 'Mixer', onOpened } : null;
    },
  });
  await window.load(`${origin}/`);
  await window.run(`location.href = '/login'; 1`);
  // The browser itself refuses the second one of a gesture, which must not mix up the next.
  await window.run(`open('https://elsewhere.invalid/'); open('/refused'); 1`);
  await window.run(`open('/mixer', '_blank', 'noopener'); 1`);
  const mixer = await opened;
  // `once` hears only events still to come. If the page is already at its address, waiting here
  // could hang.
  if (mixer.url !== `${origin}/mixer`) await once(mixer, 'loaded');
  assert.deepEqual(asked, ['https://elsewhere.invalid/', `${origin}/mixer`]);
  assert.equal(platform.windows().length, 2);
  // The options returned for this window name no bridge, and it doesn't inherit the one of its
  // opener.
  assert.equal(await mixer.run('typeof desktop'), 'undefined');
  assert.equal(window.url, `${origin}/`);
  const closed = once(mixer, 'closed');
  await mixer.run('close(); 1');
  await closed;
  window.destroy();
});

test('nothing leads back out of a page, and one that must not be left runs on', async () => {
  const window = openWindow();
  await window.load(`${origin}/sign-in`);
  await window.load(`${origin}/controller`);
  // Two pages were loaded one after the other, yet the first has left no history entry to return
  // to.
  assert.equal(await window.run('navigation.canGoBack'), false);
  // The page objects to being left, and `asked` settles when it hears the event named by
  // `WINDOW_HELD`. Waiting for that shows that the attempt was made and stopped, not merely slow.
  await window.run(`asked = new Promise((done) => {
    addEventListener('beforeunload', (event) => event.preventDefault());
    addEventListener('${WINDOW_HELD}', done);
  }); location.href = '/elsewhere'; 1`);
  await window.run('asked');
  assert.equal(window.url, `${origin}/controller`);
  await window.load(`${origin}/next`); // the desktop itself may
  // The load above replaced the document and its `beforeunload` listener with it, so `close()`
  // meets no objection now.
  const closed = once(window, 'closed');
  await window.run('close(); 1');
  await closed;
});

test('a page that dies can be loaded again, with its bridge and without what was forgotten', async () => {
  const window = openWindow();
  await window.load(`${origin}/controller`);
  await window.run(`localStorage.setItem('secret', '1'); document.cookie = 'token=1; max-age=600'; 1`);
  await window.clearStorage();
  const gone = once(window, 'gone');
  // Only the process of the page is killed. The window object outlives it and takes the next
  // `load`.
  process.kill(window.pid!, 'SIGKILL');
  assert.equal((await gone)[0].reason, 'killed');
  await window.load(`${origin}/controller`);
  const left = `[localStorage.getItem('secret'), document.cookie, typeof desktop.echo]`;
  assert.deepEqual(await window.run(left), [null, '', 'function']);
  window.destroy();
});

test('windows come back with their pages when the browser is killed', async () => {
  const window = openWindow();
  await window.load(`${origin}/controller`);
  // The metrics also list this process, as `main`, and the page processes; the one of type
  // `browser` is the parent whose death takes the pages along.
  const { pid } = (await platform.app.processMetrics()).find(({ type }) => type === 'browser')!;
  const gone = once(platform.app, 'child-gone');
  // Both waits begin before the kill, so neither event can slip by.
  const back = once(window, 'loaded');
  process.kill(pid, 'SIGKILL');
  // Where a shell runs the browser, it sees status 137, subtracts 128 and ends itself with signal
  // 9, so the reason still reads `SIGKILL`.
  assert.equal((await gone)[0].reason, 'SIGKILL');
  await back;
  assert.equal(await window.run('location.pathname + typeof desktop.echo'), '/controllerfunction');
});
