import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import { after, before, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { Browser, Page } from 'playwright-core';
import { portOf } from '../../app/src/listening.ts';
import { postJson } from '../support/accounts.ts';
import { launchBrowser } from '../support/launchBrowser.ts';
import { startDesk } from '../support/startDesk.ts';
import { startTestServer, type TestServer } from '../support/startTestServer.ts';
import { freePort } from '../support/wholeDesktop.ts';

let server: TestServer;
let browser: Browser;
let page: Page;

before(async () => {
  ({ server } = await startDesk({ PORT: await freePort() }));
  browser = await launchBrowser();
  page = await browser.newPage();
  await page.goto(`${server.url}/controller`);
  await page.evaluate(WORKER_IN_CHARGE);
});
after(async () => {
  await browser?.close();
  await server?.stop();
});

// In the page's words: these run there.
const WORKER_IN_CHARGE = `new Promise((done) => {
  if (navigator.serviceWorker.controller) done();
  else navigator.serviceWorker.addEventListener('controllerchange', () => done(), { once: true });
})`;
const STORED = `caches.open('torva-v17').then((cache) => cache.keys())
  .then((requests) => requests.map(({ url }) => new URL(url).pathname))`;

const stored = () => page.evaluate<string[]>(STORED);
const ask = (path: string) =>
  page.evaluate<[number, string]>(
    `fetch('${path}').then(async (response) => [response.status, (await response.text()).slice(0, 60)])`,
  );

test('static files are kept, live pages, interfaces and errors are not', async () => {
  const essential = ['/Resources/Logo.png', '/css/inter.css', '/js/event-client.min.js', '/manifest.json'];
  const storedAtOnce = await stored();
  assert.deepEqual(
    essential.filter((path) => !storedAtOnce.includes(path)),
    [],
  );
  const paths = ['/controller-design.css', '/controller.html', '/api/version', '/js/missing.js', '/1/abc'];
  for (const path of paths) await ask(path);
  while (!(await stored()).includes('/controller-design.css')) await pause(50);
  assert.deepEqual(
    (await stored()).filter((path) => paths.includes(path)),
    ['/controller-design.css'],
  );
});

test('what was asked of a source that hangs, and given up, leaves the connections to others', async () => {
  const hanging = createServer(() => {}).listen(0, '127.0.0.2');
  after(() => hanging.close().closeAllConnections());
  await once(hanging, 'listening');
  const source = {
    name: 'Hanging',
    url: `http://127.0.0.2:${portOf(hanging)}`,
    sourceType: 'media_server',
    auth: 'a word',
  };
  const added = await postJson(`${server.url}/api/tricaster-connections`, source);
  const { connection } = (await added.json()) as { connection: { id: number } };
  const address = `/api/tricaster-connections/${connection.id}/media?turn=`;
  const isAsked = once(hanging, 'request');
  await page.evaluate(`{
    self.patience = new AbortController();
    for (let turn = 0; turn < 12; turn++) fetch('${address}' + turn, { signal: patience.signal }).catch(() => {});
    null; // or the last answer would be awaited
  }`);
  await isAsked;
  await page.evaluate('patience.abort()');
  assert.equal((await ask('/api/version'))[0], 200);
  const stillAsked = await new Promise((resolve) => hanging.getConnections((_error, count) => resolve(count)));
  assert.ok(stillAsked, 'the source had not answered yet');
});

test('a new worker clears away older generations and nothing else', async () => {
  await page.evaluate(`Promise.all(['torva-v1', 'somebody-else'].map((name) => caches.open(name)))
    .then(() => navigator.serviceWorker.getRegistration()).then((registration) => registration.unregister())`);
  await page.reload();
  await page.evaluate(WORKER_IN_CHARGE);
  assert.deepEqual(await page.evaluate('caches.keys()'), ['torva-v17', 'somebody-else']);
});

test('a page that lost its server gets the copies and a clear answer for the rest, and comes back with it', async () => {
  await server.kill();
  assert.equal((await ask('/controller-design.css'))[0], 200);
  assert.deepEqual(await ask('/api/playlist'), [503, '{"error":"offline","message":"You are offline"}']);
  const controller = await page.goto(`${server.url}/controller`);
  assert.deepEqual([controller?.status(), await controller?.text()], [503, 'Offline - resource not cached']);

  server = await startTestServer({ desktop: true, folder: server.folder, env: { PORT: new URL(server.url).port } });
  await page.getByLabel('Find a template').waitFor();
});
