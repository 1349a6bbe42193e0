/*
 * Starts a whole desktop, a small web site and a receiver, then drives controller pages and checks
 * which colours reach the output. The receiver's frames become colour names in `seen`, which tests
 * reset to a known start and compare as a sequence. `openController` empties the output and
 * imports a rundown, `play` puts a row on air by keyboard, and `until` waits for a colour. The
 * tests share one desktop, so they run one after another and each begins from an empty picture.
 */
import assert from 'node:assert/strict';
import { type ChildProcess, execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { Browser, Page } from 'playwright-core';
import { rowOf } from '../../app/pages/controller/model/clip.ts';
import { ask, postJson, type TestAccount } from '../support/accounts.ts';
import { pressKey } from '../support/atController.ts';
import { launchBrowser } from '../support/launchBrowser.ts';
import type { SeenFrame } from '../support/ndiReceiver.ts';
import { makeSpeakingBrowser, pageAt, windowsOf } from '../support/speakingBrowser.ts';
import { watchOutput } from '../support/watchOutput.ts';
import { openPictures } from '../support/webPagePictures.ts';
import { freePort, processesOf, startDesktop, type WholeDesktop } from '../support/wholeDesktop.ts';

// Web pages of the rundown from any controller, through the desktop's own window, to a receiver of the output.
const home = mkdtempSync(join(tmpdir(), 'torva-home-'));
/**
 * The desktop and the receiver are both given this folder, so they meet in one that belongs to
 * this run alone.
 */
const registry = join(home, 'ndi');
let desktop: WholeDesktop;
let url: string;
let windowsPort: string;
/** The browsers of its windows and outputs. */
let desktopsOwn: number[];
let browser: Browser;
let receiver: ChildProcess;
/** What the receiver has got, without repetitions. */
let seen: string[] = [];

/**
 * Paths requested from the site, without their queries, so that a test can show an address was not
 * fetched.
 */
let asked: string[] = [];

/** Pages that fill the picture with their colour, as late as their address says. */
const site = createServer(async (request, response) => {
  const { pathname, searchParams } = new URL(request.url!, 'http://site');
  asked.push(pathname);
  // Without `after` the parameter is null, which `Number` turns into 0, so such a page is answered
  // almost at once.
  await pause(Number(searchParams.get('after')));
  response.setHeader('Content-Type', 'text/html');
  // The path names the colour: `/red?after=3000` gives a red background three seconds after the
  // request.
  response.end(`<title>Site</title><body style="background:${pathname.slice(1)}">`);
});
/**
 * A function, because the port is known only once the site listens.
 */
const siteUrl = () => `http://127.0.0.1:${(site.address() as AddressInfo).port}`;

before(async () => {
  mkdirSync(registry);
  const PORT = await freePort();
  url = `http://127.0.0.1:${PORT}`;
  windowsPort = await freePort();
  const TORVA_BROWSER = makeSpeakingBrowser(home, windowsPort);
  desktop = startDesktop(home, { PORT, TORVA_BROWSER, TORVA_NDI_LOOPBACK_DIR: registry });
  await Promise.all([once(site.listen(0, '127.0.0.1'), 'listening'), desktop.says(/Native output streams started/)]);
  // Has to be noted after the desktop has started and before the first web page opens: a browser
  // that appears later is taken for the one of the pages.
  desktopsOwn = browsers();
  browser = await launchBrowser();
  receiver = await watchOutput(home, registry);
  receiver.on('message', ({ type, pixel }: SeenFrame) => {
    const colour = colourOf(pixel);
    // Frames red, red, blue add only `red` and `blue`. `seen` is looked up for each message, so a
    // test may put a new array in its place.
    if (type === 'video' && seen.at(-1) !== colour) seen.push(colour);
  });
});
after(async () => {
  receiver?.kill();
  await browser?.close();
  await desktop?.stop();
  // A request still waiting for its pause would hold the server open, so connections are cut
  // before it closes.
  site.closeAllConnections();
  site.close();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

/** Of the first pixel that isn't empty. */
function colourOf(pixel: SeenFrame['pixel']): string {
  if (!pixel) return 'empty';
  const [blue, green, red] = pixel.map((value) => value > 200);
  if (red && green && blue) return 'white';
  if (green && !red && !blue) return 'green';
  // With green neither high nor below 30 the answer is `other`: blue 40, green 20, red 230 gives
  // `red`, but the same with green 90 gives `other`.
  if (!green && pixel[1]! < 30) return red ? 'red' : blue ? 'blue' : 'other';
  return 'other';
}

/**
 * Compares only the latest colour, so it returns straight away if that is already there, and it
 * has no time limit of its own. The array returned is the live one, which later frames still
 * extend.
 */
async function until(colour: string): Promise<string[]> {
  while (seen.at(-1) !== colour) await pause(10);
  return seen;
}

const graphic = (id: number, name: string) => ({
  id,
  template: 'RU3/RU3.html',
  fields: 'f0,f1',
  placement: '96,242,bottom-left',
  duration: 0,
  renderTarget: 1,
  f0: name,
  rowName: name,
});
/**
 * The row name, such as `Page 2` for id 2, is the text by which `lineOf` finds the row. Call this
 * only after the site listens, since the address needs its port.
 */
const page = (id: number, path: string, more = {}) => ({
  id,
  template: '__info__',
  fields: '',
  duration: 0,
  renderTarget: 1,
  rowName: `Page ${id}`,
  action: 'web',
  url: siteUrl() + path,
  priority: -1,
  ...more,
});

/**
 * The output must be seen empty before the new rundown comes in, or a colour left by the test
 * before could pass for a new one.
 */
async function openController(...playlist: object[]): Promise<Page> {
  await postJson(`${url}/api/clear-all`, {});
  await until('empty');
  await postJson(`${url}/api/playlist/import`, { playlist });
  const controller = await browser.newPage({ viewport: { width: 1366, height: 768 } });
  await controller.goto(`${url}/controller`);
  return controller;
}

/**
 * Here `until` is the text the row must show, not the function of that name. `Loading` lets a test
 * go on before the page is in the picture.
 */
async function play(controller: Page, name: string, until = 'ON AIR'): Promise<void> {
  await lineOf(controller, name).click();
  await pressKey(controller, 'F1');
  await lineOf(controller, name).getByText(until).waitFor();
}

/** Of somebody elsewhere who has the address of an output. */
function withRenderToken(): Record<string, string> {
  const session = JSON.parse(readFileSync(join(home, '.torva/desktop-session.json'), 'utf8')) as TestAccount;
  return { 'X-Render-Token': session.render_token, 'X-Forwarded-For': '192.168.1.20' };
}

/** Web pages have one for themselves. What it starts goes with it, and the others start such things at any time. */
const browsers = () =>
  processesOf(home).flatMap(({ pid, command }) =>
    /^\S*chrom\S* (?!.*--type=).*--user-data-dir/.test(command) ? pid : [],
  );

/**
 * A browser that was started again has a new process id, so it is found here as well.
 */
const browserOfPages = () => browsers().filter((pid) => !desktopsOwn.includes(pid));

/** With all that those have started. */
function startedBy(pids: number[]): number[] {
  // Linux lists the children of the main thread here, separated by spaces. The recursion goes down
  // one generation at a time: 10 with children 11 and 12, and 13 below 12, gives 10, 11, 12, 13.
  const children = pids.flatMap((pid) => readFileSync(`/proc/${pid}/task/${pid}/children`, 'utf8').match(/\d+/g) ?? []);
  return children.length > 0 ? [...pids, ...startedBy(children.map(Number))] : pids;
}

const isPage = (pid: number) => readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes('--type=renderer');

/** Whether a desktop's page is sent a picture now. */
async function pictureOf(output: number): Promise<string> {
  const { channel, next } = openPictures(url, output);
  const { jpeg } = await next();
  channel.close();
  return jpeg.length ? 'some' : 'none';
}

/**
 * Matches part of the text, so no name in a rundown may contain another.
 */
const lineOf = (controller: Page, name: string) => controller.locator('.run .row', { hasText: name });

test('a page that needs three seconds comes behind the graphic that is on air, and another controller takes it off', async () => {
  const [controller, other] = [
    await openController(graphic(1, 'Ada'), page(2, '/red?after=3000')),
    await browser.newPage(),
  ];
  await other.goto(`${url}/controller`);
  await play(controller, 'Ada');
  await until('other');
  // The graphic's own colour counts as `other`. Starting from it drops the earlier `empty`, so the
  // sequences below hold only what the page changes.
  seen = ['other'];
  await play(controller, 'Page 2', 'Loading');
  assert.deepEqual(await until('red'), ['other', 'red']);
  await lineOf(other, 'Page 2').getByText('ON AIR').waitFor();
  await lineOf(other, 'Page 2').click();
  await pressKey(other, 'F2');
  // The return to `other` shows that the graphic stayed on air while the page came and went.
  assert.deepEqual(await until('other'), ['other', 'red', 'other']);
  await Promise.all([controller.close(), other.close()]);
});

test('only the row says what is opened, and a new address comes in place of the one before', async () => {
  const controller = await openController(page(2, '/red'));
  // The order asks for `/blue` while row 2 holds `/red`, so the picture tells which of the two was
  // followed.
  const order = { itemId: 2, action: 'web', animation: 'animate-in', url: `${siteUrl()}/blue`, renderTarget: 1 };
  asked = [];
  seen = ['empty'];
  await postJson(`${url}/api/update`, order, withRenderToken());
  await until('red');
  await lineOf(controller, 'Page 2').getByText('ON AIR').waitFor();
  assert.ok(!asked.includes('/blue'));

  await lineOf(controller, 'Page 2').click();
  await controller.getByLabel('Address').fill(`${siteUrl()}/blue?after=500`);
  await controller.getByText('1 not sent').waitFor();
  await pressKey(controller, 'F4');
  // No `empty` between the two: red has to stay during the half second in which `/blue` loads.
  assert.deepEqual(await until('blue'), ['empty', 'red', 'blue']);
  await controller.getByText('1 not sent').waitFor({ state: 'detached' });

  // Ends the whole browser of the pages. Blue must then return without a key, which also shows
  // that the new address is the one kept.
  const [killed] = browserOfPages();
  process.kill(killed!, 'SIGKILL');
  await until('empty');
  await controller.getByText('is being opened again').first().waitFor();
  await until('blue'); // by itself
  await lineOf(controller, 'Page 2').getByText('ON AIR').waitFor();
  await controller.getByText('is being opened again').first().waitFor({ state: 'detached' });

  // The page's own process dies: it leaves the picture, and the keys go on.
  for (const pid of startedBy(browserOfPages())) if (isPage(pid)) process.kill(pid, 'SIGKILL');
  await until('empty');
  await lineOf(controller, 'Page 2').getByText('Not shown').waitFor();
  await controller.getByText('Page 2 went off the screen by itself').waitFor();
  await pressKey(controller, 'F1');
  await until('blue');
  await controller.close();
});

test('a page and an opaque clip make room for each other once the new one is in the picture', async () => {
  const folder = join(home, 'Clips');
  mkdirSync(folder);
  // Lime is full green, which `colourOf` calls `green`. The 120 seconds are the length given to
  // `rowOf` below.
  const meadow = ['-f', 'lavfi', '-i', 'color=lime:size=640x360:rate=25:duration=120', '-pix_fmt', 'yuv420p'];
  execFileSync('ffmpeg', ['-loglevel', 'error', ...meadow, '-c:v', 'libx264', join(folder, 'Meadow.mp4')]);
  const added = await postJson(`${url}/api/tricaster-connections`, {
    name: 'Clips',
    url: folder,
    sourceType: 'local_folder',
  });
  const { connection } = (await added.json()) as { connection: { id: number } };
  const [file] = (await ask(url, `GET /api/tricaster-connections/${connection.id}/media`, {}))[1].clips;
  // The id, name and output stand after the spread, so they win over what `rowOf` gives.
  const clip = { ...rowOf(file, 120), id: 3, rowName: 'Meadow', renderTarget: 1 };
  const controller = await openController(page(2, '/red?after=500'), clip);
  await play(controller, 'Page 2');
  await until('red');
  for (const [name, before, after] of [
    ['Meadow', 'red', 'green'],
    ['Page 2', 'green', 'red'],
  ] as const) {
    // A gap or a flash between the two would appear as a third entry.
    seen = [before];
    await lineOf(controller, name).click();
    await controller
      .getByRole('button', { name: / in, . out/ })
      .first()
      .waitFor();
    await play(controller, name);
    assert.deepEqual(await until(after), [before, after]);
    // The second slot must be gone before the next round, which then starts with a single item on
    // the output.
    await controller.locator('.out1 .slots button').nth(1).waitFor({ state: 'detached' });
  }
  await controller.close();
});

test('a page goes off with everything else, also while the desktop’s window hangs, and when somebody signs out', async () => {
  const controller = await openController(page(2, '/red'));
  await play(controller, 'Page 2');
  await until('red');
  const windows = processesOf(home).filter(({ command }) => command.includes('.torva/browser'));
  // Stopped processes still exist but do nothing, so the output has to become empty without their
  // help.
  for (const { pid } of windows) process.kill(pid, 'SIGSTOP');
  await controller.keyboard.down('F12');
  await until('empty');
  await controller.keyboard.up('F12');
  for (const { pid } of windows) process.kill(pid, 'SIGCONT');

  await play(controller, 'Page 2');
  await until('red');
  const shell = await windowsOf(windowsPort);
  // `void` discards the promise, so the call doesn't wait for an answer from a page that signing
  // out replaces.
  await (await pageAt(shell, '/controller')).evaluate('void torvaDesktop.signOut()');
  await pageAt(shell, '/sign-in.html');
  assert.equal(await pictureOf(1), 'none');
  await shell.close();
});
