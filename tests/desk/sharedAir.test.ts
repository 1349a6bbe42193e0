/*
 * Runs a desktop server with real controller and output pages, and takes one or several of them
 * away during a show. Before each test the air is cleared and a playlist with a ticker and a long
 * timeline of guests is imported. Helpers open pages in separate browser contexts, start the show
 * and read from the page itself who is on air; the tests then compare controllers, outputs and
 * server with each other. The server variable is replaced whenever a test restarts the server,
 * always with the same folder and port, so that open pages and later tests find it again.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { existsSync, statSync } from 'node:fs';
import { utimes } from 'node:fs/promises';
import { join } from 'node:path';
import { after, before, beforeEach, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { Browser, Page } from 'playwright-core';
import { chance } from '../../app/graphics/chance.ts';
import type { Show } from '../../app/shared/show.ts';
import { postJson } from '../support/accounts.ts';
import { pressKey } from '../support/atController.ts';
import { hearsHub } from '../support/hearsHub.ts';
import { launchBrowser } from '../support/launchBrowser.ts';
import { PATIENCE_MS } from '../support/patience.ts';
import { startDesk } from '../support/startDesk.ts';
import { startTestServer, type TestServer } from '../support/startTestServer.ts';
import { freePort } from '../support/wholeDesktop.ts';

// What controllers and outputs know of the air when one of them, or the server, goes in the middle of a show.
let server: TestServer;
let browser: Browser;
let renderToken: string;

before(async () => {
  // The port is chosen beforehand because restarts have to use it again: pages that are open keep
  // calling the same address.
  const desk = await startDesk({ PORT: await freePort() });
  server = desk.server;
  renderToken = desk.operator.render_token;
  browser = await launchBrowser();
});
after(async () => {
  await browser?.close();
  await server?.stop();
});

/** More than any test waits for: a busy machine may miss some of them. */
const GUESTS = 60;
/**
 * Its id lies outside the guests' 1 to 60. It isn't part of the timeline, so it can stay on air
 * while guests change.
 */
const ticker = {
  id: 99,
  duration: 0,
  template: 'Ticker/Ticker.html',
  fields: 'f0',
  f0: 'News',
  placement: '96,54,bottom-left',
};
/**
 * Guests follow each other without a gap: the third starts at 8 and ends at 12, where the fourth
 * starts. All sixty together last 240.
 */
const guest = (at: number) => ({
  id: at + 1,
  f0: `Guest ${at + 1}`,
  startOffset: 4 * at,
  duration: 4,
  template: 'RU3/RU3.html',
  fields: 'f0,f1',
  placement: '96,242,bottom-left',
  bucketId: 'talk',
});
beforeEach(async () => {
  // Ends whatever the test before left on air, so that each show begins from nothing.
  await postJson(`${server.url}/api/clear-all`, {});
  const playlist = [ticker, ...Array.from({ length: GUESTS }, (_, at) => guest(at))];
  await postJson(`${server.url}/api/playlist/import`, { playlist });
});

/** In a browser window of its own, as on another computer. */
async function open(path: string, prepare?: (page: Page) => Promise<unknown>): Promise<Page> {
  const page = await (await browser.newContext()).newPage();
  // Before the page loads, because routes set up here have to catch its very first connections.
  await prepare?.(page);
  // Started before loading and awaited after it, so a connection made during loading isn't missed.
  const isConnected = hearsHub(page);
  await page.goto(server.url + path);
  await isConnected;
  return page;
}
const openOutput = () => open(`/1/${renderToken}?ndi=1`);
const openController = async (prepare?: (page: Page) => Promise<unknown>) => {
  const page = await open('/controller', prepare);
  // Keys would do nothing useful before the rows are there.
  await page.getByText(`${GUESTS} rows on one timeline`).waitFor();
  return page;
};
const says = (page: Page, text: string) => page.locator('.out1 .tally', { hasText: text }).waitFor();
/**
 * Leaves out entries marked soon, which are listed but not on air yet.
 */
const onAir = (page: Page) => page.locator('.out1 li:not(.soon)');
const gone = { state: 'detached' } as const;

/** Waits until a controller says that a guest is on air, or one who comes later than another. */
async function guestOn(controller: Page, after = 0): Promise<number> {
  // Source text that runs in the page, hence the doubled backslash. An entry without a guest's
  // number, such as the ticker, counts as 0 and is never greater than the number asked for.
  const guests = `[...document.querySelectorAll('.out1 li:not(.soon) b')].map((name) =>
    Number(/Guest\\s(\\d+)/.exec(name.textContent)?.[1] ?? 0))`;
  // Polls until a guest is found: with 3 given it waits for 4 or a later one. Numbers start at 1,
  // so a match is never mistaken for "not yet".
  const guest = await controller.waitForFunction<number>(`${guests}.find((guest) => guest > ${after})`);
  return guest.jsonValue();
}

/** All words of a page's part, also those inside graphics. */
const WORDS = `const words = (part) =>
  [...part.childNodes].map((child) => child.nodeValue ?? words(child.shadowRoot ?? child)).join('');
  const pictures = [...document.querySelectorAll('#graphics iframe:not(.waiting)')].map((frame) => frame.contentDocument);`;
/**
 * The braces keep the constants inside a block, so the text can be evaluated again and again; its
 * last expression is the result. With false it waits until no picture holds the text any more.
 */
const shows = (output: Page, text: string, isThere = true) =>
  output.waitForFunction(`{ ${WORDS} pictures.some((picture) => words(picture).includes('${text}')) === ${isThere}; }`);

/** As the system kills it: nothing in the page has a last word. */
async function kill(page: Page): Promise<void> {
  const session = await page.context().newCDPSession(page);
  // Not awaited, since a crashed page may never answer. The crash event below tells that it is
  // done.
  session.send('Page.crash').catch(() => {});
  await page.waitForEvent('crash');
  await page.context().close();
}

/** Lets the answers on the event channel come as late as those of a busy server. */
const answerLate = (page: Page) =>
  page.routeWebSocket(/socket.io/, (channel) => {
    // Only messages from the server are handled here. What the page sends is passed on by itself.
    channel.connectToServer().onMessage((message) => {
      // In Socket.IO's protocol 4 is a message and 3 an acknowledgement, so 43 begins an answer to
      // something the page asked. Those come three seconds late, everything else at once.
      if (String(message).startsWith('43')) setTimeout(() => channel.send(message), 3000);
      else channel.send(message);
    });
  });

async function startShow(controller: Page, output: Page): Promise<void> {
  await controller.getByText('rows on one timeline').waitFor();
  // Puts the ticker on air first; the timeline is chosen and started after it.
  await controller.keyboard.press('1');
  await pressKey(controller, 'F1');
  await controller.getByText('rows on one timeline').click();
  await pressKey(controller, 'F1');
  await guestOn(controller);
  // Waits for a second graphic in the output, so that a test doesn't take the output away before
  // the show has reached it.
  await output.locator('#graphics iframe').nth(1).waitFor();
}

test('a timeline belongs to all controllers: it survives the one that started it, and stops in any other', async () => {
  const output = await openOutput();
  const [first, second] = [await openController(), await openController()];
  await startShow(first, output);
  await kill(first);
  // The inner call tells who is on now, the outer one waits for somebody later. That proves the
  // timeline still moves with its starter dead.
  await guestOn(second, await guestOn(second));
  await second.getByText('rows on one timeline').click();
  await pressKey(second, 'F2');
  // Waits for the entry to go away, as F2 isn't complete the moment the key is up.
  await onAir(second).getByText('Guest').first().waitFor(gone);
  // The second controller offers to start the group again, so it knows that the timeline has
  // stopped and not merely that a guest left.
  assert.match(await second.getByRole('button', { name: /^F1 In/ }).innerText(), /Start Group/);
  // Stopping the timeline leaves the ticker alone.
  assert.deepEqual(await onAir(second).locator('b').allInnerTexts(), ['News']);
  await Promise.all([output.context().close(), second.context().close()]);
});

test('a show goes on after its controller and its outputs died at once', async () => {
  const [controller, output] = [await openController(), await openOutput()];
  await startShow(controller, output);
  const guest = await guestOn(controller);
  await Promise.all([kill(controller), kill(output)]);
  // The new controller has to learn of the show although its answers come late.
  const [next, shownAgain] = [await openController(answerLate), await openOutput()];
  await onAir(next).getByText('News').waitFor();
  await shows(shownAgain, 'News');
  // A guest after the one seen before the crash: the timeline went on and didn't begin again.
  await guestOn(next, guest);
  // Held down until the tally says Clear, and let go only then.
  await next.keyboard.down('F12');
  await says(next, 'Clear');
  await next.keyboard.up('F12');
  await shownAgain.locator('#graphics iframe').first().waitFor(gone);
  await Promise.all([next.context().close(), shownAgain.context().close()]);
});

test('a show goes on after its server and its outputs died at once', async () => {
  const [controller, output] = [await openController(), await openOutput()];
  await startShow(controller, output);
  const guest = await guestOn(controller);
  // A server that starts slowly was away for a moment only: after a longer time the controller trusts nothing.
  await controller.evaluate('{ const now = Date.now(); Date.now = () => now; }');
  await Promise.all([server.kill(), kill(output)]);
  await says(controller, 'No contact');
  // The same folder gives the new server what the old one stored, the same port lets the open
  // controller find it.
  server = await startTestServer({ desktop: true, folder: server.folder, env: { PORT: new URL(server.url).port } });
  const shownAgain = await openOutput();
  await shows(shownAgain, 'News');
  // Asks for a number above the next one: if guest 3 was on, it waits for 5 or later.
  await guestOn(controller, guest + 1);
  assert.ok(await onAir(controller).getByText('News').isVisible());
  await Promise.all([controller.context().close(), shownAgain.context().close()]);
});

/** So long a start may build before it comes to the show. */
const A_MINUTE_LATER = '--import=data:text/javascript,{const{now}=Date;Date.now=()=>now()+60_000}';

test('a desktop that crashed a moment ago goes on with its show by itself, one that was closed does not', async () => {
  const file = join(server.folder, '.torva/show-on-air');
  const crash = async (lastThere: Date) => {
    // The server has to be dead before the time is set, or it could touch the file again
    // afterwards.
    await server.kill();
    await utimes(file, lastThere, lastThere);
  };
  const longAgo = new Date(0);
  const close = async () => {
    // Listens before the signal is sent, so that a quick exit isn't missed.
    const closed = once(server.process, 'exit');
    server.process.kill('SIGTERM');
    await closed;
  };
  // How it ended, the act that ends it and the rows expected after the new start. For the fresh
  // crash the file is marked with the present time, and the new server's clock runs a minute
  // ahead, so it sees a file about 60 seconds old and still has to go on.
  for (const [how, end, expected] of [
    ['crashed', () => crash(new Date()), ['news']],
    ['crashed long ago', () => crash(longAgo), []],
    ['closed', close, []],
  ] as const) {
    await postJson(`${server.url}/api/clear-all`, {});
    while (existsSync(file)) await pause(50); // with the show before
    const news = { itemId: 'news', template: 'Ticker/Ticker.html', animation: 'animate-in', renderTarget: 1 };
    await postJson(`${server.url}/api/update`, news);
    // The file appears a while after the update, and changing the times of a missing file would
    // fail.
    while (!existsSync(file)) await pause(50);
    // However long ago it went on air, the file tells that the desktop is there.
    await utimes(file, longAgo, longAgo);
    while (statSync(file).mtimeMs === 0) await pause(50);
    await end();
    // NODE_OPTIONS moves the clock of the new server process alone; the test's own clock stays
    // right.
    const env = { PORT: new URL(server.url).port, NODE_OPTIONS: A_MINUTE_LATER };
    server = await startTestServer({ desktop: true, folder: server.folder, env });
    // Asked straight after the start, with no controller open that could have brought the show
    // back.
    const { order } = (await (await fetch(`${server.url}/api/show`)).json()) as Show;
    assert.deepEqual(order, expected, how);
  }
});

/** The seconds that every clock of an output shows, as its digits stand on the screen. */
const CLOCKS = `const shown = (cell) => {
    const strip = cell.querySelector('i'), values = strip?.textContent.split('\\n');
    if (!strip) return cell.textContent;
    const [{ top }, { top: from, height }] = [cell, strip].map((part) => part.getBoundingClientRect());
    return values[Math.round((top - from) / height * values.length)]?.trim();
  };
  const picture = document.querySelector('iframe[title="Picture of output 1"]')?.contentDocument ?? document;
  const clocks = [...picture.querySelectorAll('#graphics iframe:not(.waiting)')].map((frame) => {
    const { shadowRoot } = [...frame.contentDocument.querySelectorAll('*')].find((element) => element.shadowRoot);
    const [minutes, seconds] = [...shadowRoot.querySelector('.digits').children].map(shown).join('').split(':');
    return minutes * 60 + Number(seconds);
  });`;
/**
 * Gives one number for each clock: 10:05 becomes 605. On a controller the clocks are read inside
 * its picture of output 1, on an output in the page itself.
 */
const clocksOf = (page: Page) => page.evaluate<number[]>(`{ ${CLOCKS} clocks; }`);
/**
 * The condition is source text too and may use the clocks array, in the order of the graphics.
 */
const clocksCome = (page: Page, to: string) => page.waitForFunction(`{ ${CLOCKS} ${to}; }`);

/** Whatever begins anew on a page is behind by this. */
const AIRED_S = 100;
/** Pages go by when they heard of a change, and busy ones hear late. */
const HEARD_LATE_S = 20;

/** A busy page may paint late, so its digits get some time to agree. */
async function standTheSame(output: Page, later: Page): Promise<void> {
  // One limit for all attempts together. Reading both pages again and again is what gives a late
  // one time to catch up.
  const until = Date.now() + PATIENCE_MS;
  for (;;) {
    const [first, now] = await Promise.all([output, later].map(clocksOf));
    // A clock missing on the later page gives NaN, which is within no limit, so the loop goes on.
    // An empty first list would pass at once, which is why callers wait for the clocks beforehand.
    // The 20 seconds allowed stay well below the 100 by which a clock begun anew would differ.
    if (first!.every((seconds, at) => Math.abs(seconds - now![at]!) <= HEARD_LATE_S)) return;
    assert.ok(Date.now() < until, `${first} on the first output, ${now} on a page that was loaded later`);
  }
}

test('clocks on air stand the same on every page that is loaded later', async () => {
  const [controller, output] = await Promise.all([openController(), openOutput()]);
  await says(controller, 'Clear');
  const update = (command: object) =>
    postJson(`${server.url}/api/update`, { ...command, animation: 'animate-in', renderTarget: 1 });
  const match = { template: 'Scoreboard/scoreboard.html', f0: 'Home', f2: 'Away', f4: '10:00', f5: 'Runs' };
  const [stopped, setAnew] = [
    { ...match, itemId: 'stopped' },
    { ...match, itemId: 'set anew' },
  ];
  // Said to be on air for 100 seconds already: a clock set to 10:00 has to stand at 700 seconds or
  // more, which is awaited below.
  await update({ ...stopped, airedFor: AIRED_S * 1000 });
  await update({ ...setAnew, airedFor: AIRED_S * 1000 });
  await Promise.all([controller, output].map((page) => clocksCome(page, 'clocks.length === 2')));
  await clocksCome(output, `clocks[0] >= ${600 + AIRED_S}`);
  await update({ ...stopped, f5: 'Stopped' });
  // A new time starts the clock afresh: 45:00 is 2700 seconds, and staying below 2800 shows that
  // the earlier 100 seconds weren't added.
  await update({ ...setAnew, f4: '45:00' });
  await clocksCome(output, `clocks[1] >= 2700 && clocks[1] < ${2700 + AIRED_S}`);

  // The controller has to begin again without this output, which is too busy to tell it anything.
  const busyMs = (HEARD_LATE_S + 5) * 1000;
  // Blocks the output's script for 25 seconds, longer than the 20 that pages may differ. Not
  // awaited here, since the other pages have to load during exactly this time.
  const isBusy = output.evaluate(`for (const till = performance.now() + ${busyMs}; performance.now() < till; );`);
  const [, later] = await Promise.all([controller.reload(), openOutput()]);
  // The output can't be asked for its clocks until it is free again.
  await isBusy;
  for (const page of [controller, later]) {
    await clocksCome(page, 'clocks.length === 2');
    await standTheSame(output, page);
  }
  // This clock counts down: 05:00 is 300 seconds, and after 100 on air at most 200 are left.
  await update({ itemId: 'start', template: 'Start/Start.html', f2: '05:00', airedFor: 100_000 });
  await clocksCome(output, 'clocks[2] > 100 && clocks[2] <= 200');
  await Promise.all([controller, output, later].map((page) => page.context().close()));
});

test('the tally names whatever viewers see, and says so when nobody can know', async () => {
  const [controller, output] = [await openController(), await openOutput()];
  await says(controller, 'Clear');
  const background = (mode: string) =>
    postJson(`${server.url}/api/settings/render-background`, { mode, renderTarget: '1' });
  await background('chroma-green');
  await says(controller, 'Green');
  // The test picture covers the green, and the tally has to name what is seen, not what is set.
  await output.evaluate('window.__torvaSetTestPattern({ enabled: true })');
  await says(controller, 'Test picture');
  await output.evaluate('window.__torvaSetTestPattern({ enabled: false })');
  await background('transparent');
  await says(controller, 'Clear');

  // Stops the process without ending it. Connections stay open, so the controller can notice only
  // by the silence.
  server.process.kill('SIGSTOP');
  await says(controller, 'No contact');
  // Without contact five keys of the deck are switched off.
  assert.equal(await controller.locator('.deck button.off').count(), 5);
  server.process.kill('SIGCONT');
  await says(controller, 'Clear');
  await Promise.all([controller.context().close(), output.context().close()]);
});

test('while only the event channel is away, the keys work and the tally is right', async () => {
  const output = await openOutput();
  // Opened by hand, because the usual helper waits for the very connection that is cut here.
  const context = await browser.newContext();
  // Both ways of the event channel are closed, ordinary requests and web sockets. Other requests
  // to the server still pass.
  await context.route('**/socket.io/**', (route) => route.abort());
  await context.routeWebSocket('**/socket.io/**', (socket) => socket.close());
  const controller = await context.newPage();
  await controller.goto(`${server.url}/controller`);
  await controller.getByText(`${GUESTS} rows on one timeline`).waitFor();
  await controller.keyboard.press('1');
  await pressKey(controller, 'F1');
  await says(controller, 'ON AIR');
  await shows(output, 'News');
  await pressKey(controller, 'F2');
  await says(controller, 'Clear');
  // The tally alone could be wrong, so the output is asked too, now for the absence of the text.
  await shows(output, 'News', false);
  await Promise.all([context.close(), output.context().close()]);
});

test('whatever keys are pressed, in whatever order, the desk says what both outputs show', async () => {
  // The first two places are equal, and places and outputs both repeat every four rows. With every
  // third row ending by itself, the presses meet many different situations.
  const places = ['96,242,bottom-left', '96,242,bottom-left', '96,54,top-left', '96,54,top-right'];
  const playlist = Array.from({ length: 30 }, (_, at) => ({
    id: at + 1,
    f0: `Guest ${at + 1}`,
    duration: at % 3 === 0 ? 2 : 0,
    placement: places[at % places.length],
    template: 'RU3/RU3.html',
    fields: 'f0,f1',
    renderTarget: [1, 2, 'both', 1][at % 4],
  }));
  await postJson(`${server.url}/api/playlist/import`, { playlist });
  const outputs = await Promise.all([1, 2].map((output) => open(`/${output}/${renderToken}?ndi=1`)));
  const controller = await open('/controller');
  await controller.getByText('Guest 1', { exact: true }).waitFor();
  // A key that is listed more often is pressed more often: F3 has three of eleven entries, F4 one.
  const keys = ['F1', 'F1', 'F2', 'F3', 'F3', 'F3', 'F4', 'ArrowDown', 'ArrowDown', 'ArrowUp', '7'];
  const pressed: string[] = [];
  for (let step = 0; step < 60; step++) {
    // Each key is noted before it is pressed, so a failure can report the whole sequence that led
    // to it.
    pressed.push(keys[Math.floor(chance(step, 0) * keys.length)]!);
    await controller.keyboard.press(pressed.at(-1)!);
    // Compares after steps 0, 4, 8 and so on up to 56. In between keys follow each other without
    // waiting for the outputs.
    if (step % 4 === 0) for (const at of [0, 1]) await agree(controller, outputs[at]!, at + 1, pressed);
  }
  await Promise.all([controller, ...outputs].map((page) => page.context().close()));
});

/**
 * Source text of a function that calls words, so it works only in a block that also contains
 * WORDS.
 */
const GUEST = '(part) => /Guest\\s(\\d+)/.exec(words(part))?.[1]';
async function agree(controller: Page, output: Page, number: number, pressed: string[]): Promise<void> {
  const until = Date.now() + PATIENCE_MS;
  for (;;) {
    // Numbers are sorted as text on both sides, so 12 and 3 read "12,3" in both. The order in
    // which a page lists them plays no part.
    const said = await controller.evaluate<string>(
      `{ ${WORDS} [...document.querySelectorAll('.out${number} li:not(.soon) b')].map(${GUEST}).sort().join(); }`,
    );
    const seen = await output.evaluate<string>(`{ ${WORDS} pictures.map(${GUEST}).sort().join(); }`);
    // The two pages are read one after the other and may be caught in the middle of a change. A
    // difference counts only if it lasts until the time is up.
    if (said === seen) return;
    assert.ok(Date.now() < until, `The desk says ${said}, output ${number} shows ${seen} after ${pressed.join(' ')}`);
  }
}
