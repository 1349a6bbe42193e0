/*
 * Opens controllers, stage timers and prompters as real browser pages against one running desk and
 * checks what a change on one page makes the others show. Tests act on a page or as a bare socket
 * client, then wait for text or a scroll position on the displays. The server, the account and the
 * `studio` context are shared, and lengths, rows or sizes set by one test may still be there in
 * the next, so a wait proves something only with a value that was not shown before. The last test
 * kills the server and puts a new one in its place.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import type { Browser, BrowserContext, Page } from 'playwright-core';
import { connectPage, postJson, registerAccount, type TestAccount } from '../support/accounts.ts';
import { pressKey } from '../support/atController.ts';
import { gate } from '../support/gate.ts';
import { launchBrowser } from '../support/launchBrowser.ts';
import { startDesk } from '../support/startDesk.ts';
import { startTestServer, type TestServer } from '../support/startTestServer.ts';
import { freePort } from '../support/wholeDesktop.ts';

/** At this signal the server's computer finds out that it is two hours earlier. */
const SET_BACK = encodeURIComponent(`process.on('SIGUSR2', () => {
  const { now } = Date;
  Date.now = () => now() - 7_200_000;
})`);

let server: TestServer;
let account: TestAccount;
let browser: Browser;
let studio: BrowserContext;
before(async () => {
  // NODE_OPTIONS reaches the server process and is split at spaces, so the script travels encoded
  // in a data URL. It only installs the signal handler; the clock stays as it is until a test
  // sends SIGUSR2.
  const desk = await startDesk({ PORT: await freePort(), NODE_OPTIONS: `--import data:text/javascript,${SET_BACK}` });
  server = desk.server;
  account = desk.operator;
  browser = await launchBrowser();
  studio = await browser.newContext();
  // This server is the hosted service too.
  const team = { name: 'Crew', broadcast_token: await teamToken() };
  const found = { success: true, team, publicBaseUrl: server.url };
  // The lookup is answered inside the browser with this server's own address, and for pages of
  // `studio` alone.
  await studio.route('**/api/hosted/team-broadcast', (route) => route.fulfill({ json: found }));
});
after(async () => {
  await browser?.close();
  await server?.stop();
});

async function open(path: string, width = 1280, height = 720): Promise<Page> {
  const page = await studio.newPage();
  await page.setViewportSize({ width, height });
  await page.goto(server.url + path);
  return page;
}

const secondsOn = async (page: Page) => {
  // '37:05' gives 37 * 60 + 5 = 2225, so the timer has to show minutes and seconds and nothing
  // else.
  const [minutes, seconds] = (await page.getByRole('timer').innerText()).split(':').map(Number);
  return minutes! * 60 + seconds!;
};

/** Waits until they count together: a busy page paints late. */
async function countTogether(pages: Page[]): Promise<void> {
  let counts: number[];
  // One second of difference is allowed, as the pages are read at slightly different moments and
  // may lie on both sides of a tick: 2219 and 2220 pass, 2218 and 2220 are read again.
  do counts = await Promise.all(pages.map(secondsOn));
  while (Math.max(...counts) - Math.min(...counts) > 1);
}

// Countdowns here are longer than a day has hours: no time of day looks like one.
test('a controller drives every stage timer, also one that comes late and those of the team', async () => {
  const desk = await open('/controller', 1366, 768);
  const [first, team] = [await open('/stage-timer'), await teamToken()];
  await desk.getByRole('tab', { name: 'Timer' }).click();
  // A locator searches anew at each use, so `panel` stands for the tab that is open at that time,
  // and still works after the reload below.
  const panel = desk.getByRole('tabpanel').filter({ visible: true });
  await panel.getByLabel('Length').fill('37:00');
  await panel.getByLabel('Length').press('Enter');
  await first.getByText('37:00', { exact: true }).waitFor();
  await panel.getByRole('button', { name: 'Start' }).click();
  await panel.getByRole('button', { name: '+1 min' }).click();
  // One minute more makes 38:00, which soon shows as 37:59. Excluding 37:00 keeps the untouched
  // length from passing for a running countdown.
  await first.getByText(/^37:(?!00)/).waitFor();
  // From here the server's clock is two hours behind, while `first` already counts. Pages opened
  // below still have to agree with it within a second.
  server.process.kill('SIGUSR2');
  await panel.getByRole('button', { name: 'Production' }).click();
  await panel.getByLabel('Message to the stage').fill('Look up, please');
  await panel.getByRole('button', { name: 'Show' }).click();
  await first.getByText('Look up, please').waitFor();

  const late = await open('/StageTimer.html');
  await late.getByText('Look up, please').waitFor();
  await late.getByText(/^Ends/).waitFor();
  const remote = await open(`/stage-timer/${team}`);
  await remote.getByText('The team broadcast is off').waitFor();
  await desk.getByRole('switch').press('Space');
  await remote.getByText('Look up, please').waitFor();
  await remote.getByText(/^Ends/).waitFor();
  await countTogether([first, late, remote]);

  await desk.reload();
  await desk.getByRole('tab', { name: 'Timer' }).click();
  await panel.getByText(/^3\d:/).waitFor();
  await Promise.all([desk, first, late, remote].map((page) => page.close()));
});

test('a stage timer is seen whole on a phone', async () => {
  // isMobile makes the browser heed the page's viewport tag. A stage that begins at 0 and is 390
  // wide fills the screen exactly.
  const phone = await browser.newContext({ viewport: { width: 390, height: 844 }, isMobile: true, hasTouch: true });
  const page = await phone.newPage();
  await page.goto(`${server.url}/stage-timer`);
  const place = await page.locator('#stage').boundingBox();
  assert.deepEqual([place?.x, place?.width], [0, 390]);
  await phone.close();
});

test('the stage reads what is on air and comes next, whatever a second controller prepares', async () => {
  const rows = ['Ada', 'Bea', 'Cleo', 'Dora'].map((rowName, at) => ({
    id: at + 1,
    rowName,
    f0: rowName,
    duration: 0,
    renderTarget: 1,
    template: 'RU3/RU3.html',
    fields: 'f0,f1',
    placement: `96,${54 + 90 * at},top-left`,
  }));
  await postJson(`${server.url}/api/playlist/import`, { playlist: rows });
  const timer = await open('/stage-timer');
  // Both names are checked in one expression, so they have to be right at the same moment. They
  // are put between single quotes as they are and must not contain one.
  const reads = (onAir: string, next: string) =>
    timer.waitForFunction(
      `document.querySelector('#on-air').textContent === '${onAir}' && document.querySelector('#next').textContent === '${next}'`,
    );
  const first = await open('/controller', 1366, 768);
  await first.locator('.run').getByText('Ada').first().click();
  await pressKey(first, 'F1');
  await reads('Ada', 'Bea');
  const second = await open('/controller', 1366, 768);
  await second.locator('.run').getByText('Cleo').first().click();
  // Ada stays on air, but the second controller's choice replaces Bea as next. Cleo then remains
  // next even when the first brings Bea on.
  await reads('Ada', 'Cleo');
  await pressKey(first, 'F3');
  await reads('Bea', 'Cleo');
  await pressKey(second, 'F1');
  await reads('Cleo', 'Dora');
  await postJson(`${server.url}/api/clear-all`, {});
  await Promise.all([timer, first, second].map((page) => page.close()));
});

// Five pages share one context, and browsers open only about six HTTP/1.1 connections to one host.
// If pages held several open for themselves, a key press could find none left. The lengths run
// from 30:00 to 33:00, so no wait is met by what the previous controller set.
test('four controllers in one browser leave it connections for their keys, and for further pages', async () => {
  const desks = [];
  for (let nth = 0; nth < 4; nth += 1) desks.push(await open('/controller', 1366, 768));
  const timer = await open('/stage-timer');
  for (const [nth, desk] of desks.entries()) {
    await desk.getByRole('tab', { name: 'Timer' }).click();
    const length = desk.getByRole('tabpanel').filter({ visible: true }).getByLabel('Length');
    await length.fill(`3${nth}:00`);
    await length.press('Enter');
    await timer.getByText(`3${nth}:00`, { exact: true }).waitFor();
  }
  await Promise.all([...desks, timer].map((page) => page.close()));
});

async function teamToken(): Promise<string> {
  const headers = { 'X-Render-Token': account.render_token };
  const answer = await fetch(`${server.url}/api/teams/active-by-token`, { headers });
  return ((await answer.json()) as { team: { broadcast_token: string } }).team.broadcast_token;
}

test('whatever another account tells the stage, controllers and displays go on', async () => {
  const desk = await open('/controller', 1366, 768);
  const [timer, prompter] = [await open('/stage-timer'), await open('/prompter')];
  const panel = desk.getByRole('tabpanel').filter({ visible: true });
  // Pass a length that isn't shown yet, or the wait is over before the change has travelled from
  // the controller to the timer.
  const setLength = async (length: string) => {
    await desk.getByRole('tab', { name: 'Timer' }).click();
    await panel.getByLabel('Length').fill(length);
    await panel.getByLabel('Length').press('Enter');
    await timer.getByText(length, { exact: true }).waitFor();
  };
  await setLength('38:00');
  const { token } = await registerAccount(server.url, 'other@example.com');
  const other = await connectPage(server.url, { token, localDisplay: true });
  const passages = [null, 7, { rowId: {}, title: [], text: { a: 1 } }];
  // Goes from something that is no state at all to states with the right keys and wrong types
  // beneath them, which a check of the top level alone would let pass.
  const nonsense = [
    'text',
    { remaining: 1 },
    { timer: null },
    { timer: { length: 'x', left: {}, running: 1 }, message: { a: 1 }, onAir: [], script: 7, prompter: 'x' },
    { timer: {}, script: passages, arrangement: { layout: {}, sizing: 'x' }, prompter: {}, changedAt: 'x' },
  ];
  for (const state of nonsense) other.emit('stage-timer:local-update', state);
  other.emit('stage-timer:layout-update', { layout: 'production', sizing: [{}] });
  other.emit('prompter:local-update', { rowId: 'x' });
  await setLength('39:00');

  other.emit('stage-timer:local-update', { remaining: 1 });
  await desk.reload();
  await setLength('41:00');
  await desk.getByRole('tab', { name: 'Prompter' }).click();
  await desk.getByLabel('Speed up').click();
  await Promise.all([desk, timer, prompter].map((page) => page.close()));
  other.disconnect();
});

/** How far the text has moved up, on the width that all prompters share. */
const travelled = (page: Page) =>
  page.evaluate<number>("-new DOMMatrix(getComputedStyle(document.querySelector('.script')).transform).m42");

const isAtRest = (page: Page) => page.evaluate<boolean>("!document.querySelector('.script').getAnimations().length");

/** Waits until all of them show the same place at rest, and gives it. */
async function meet(pages: Page[]): Promise<number> {
  // Both conditions are needed: pages also rest before a change has reached them, and moving pages
  // could be equal in passing. Places are compared with the first page's only, so 300 against
  // 299.2 and 300.8 passes. The loop itself has no time limit.
  for (;;) {
    const resting = await Promise.all(pages.map(isAtRest));
    const places = await Promise.all(pages.map(travelled));
    if (resting.every(Boolean) && places.every((place) => Math.abs(place - places[0]!) < 1)) return places[0]!;
  }
}

test('prompters of any size read the same line, whoever steers', async () => {
  const words = 'Wind easing by the evening, and the first ferries leave at noon. '.repeat(30);
  for (const f0 of ['Welcome', 'Weather']) {
    const row = { template: 'RU3/RU3.html', fields: 'f0', f0, presenterText: `${f0}. ${words}` };
    await postJson(`${server.url}/api/playlist/add`, row, account.headers);
  }
  const desk = await open('/controller', 1366, 768);
  const [first, second] = [await open('/prompter'), await open('/prompter', 1024, 768)];
  const team = await open(`/prompter/${await teamToken()}`, 1920, 1080);
  const pages = [first, second, desk, team];
  await desk.getByRole('switch').press('Space');
  for (const page of [second, team]) await page.getByText('Weather. Wind').waitFor();
  await desk.getByRole('tab', { name: 'Prompter' }).click();

  await desk.getByRole('button', { name: 'Run', exact: true }).click();
  await desk.getByRole('button', { name: 'Stop' }).waitFor();
  let seen = 0;
  // `seen` is a place the text has surely passed while running. After the stop from another page
  // it may have gone on a little, but must not be thrown back behind that.
  while (seen < 20) seen = await travelled(second);
  await second.keyboard.press('Space');
  await desk.getByRole('button', { name: 'Run', exact: true }).waitFor();
  const stopped = await meet(pages);
  assert.ok(stopped >= seen, `The text went back from ${seen} to ${stopped}`);

  await first.keyboard.press('PageDown');
  await first.keyboard.press('+');
  await desk.getByText('68', { exact: true }).waitFor();
  const weather = await meet(pages);
  const top = await second.evaluate("document.querySelectorAll('.script section')[1].offsetTop");
  // PageDown brings the second passage to the reading line, so the distance travelled equals that
  // section's offset in the text. offsetTop is a whole number, hence the rounding.
  assert.equal(Math.round(weather), top);
  await second.mouse.wheel(0, 300);
  // Without this wait `meet` could return at once, with the pages still resting at the old place.
  // 299 instead of 300 leaves room for fractions.
  while ((await travelled(first)) < weather + 299);
  assert.equal(Math.round(await meet(pages)), Math.round(weather) + 300);

  const late = await open('/prompter');
  await late.getByText('Weather. Wind').waitFor();
  assert.equal(Math.round(await meet([first, late])), Math.round(weather) + 300);
  await Promise.all([...pages, late].map((page) => page.close()));
});

test('whoever steers the stage before his page has heard of it, or while it hears nothing, changes nothing else there', async () => {
  const desk = await open('/controller', 1366, 768);
  const timer = await open('/stage-timer');
  const late = await studio.newPage();
  let [channel, cut] = [gate(), () => {}];
  await late.routeWebSocket(/socket.io/, async (socket) => {
    // The gate is looked up when a socket is opened, so attempts to reconnect after a cut wait at
    // the new one.
    await channel.isOpen;
    socket.connectToServer();
    // Each socket wraps the previous `cut`, so one call closes them all, however often the page
    // has reconnected.
    const cutOthers = cut;
    cut = () => [cutOthers(), socket.close()];
  });
  await late.goto(`${server.url}/controller`);
  const panelOf = async (page: Page, tab: string) => {
    await page.getByRole('tab', { name: tab }).click();
    return page.getByRole('tabpanel').filter({ visible: true });
  };
  const speedAndSize = async (page: Page) => (await page.locator('.stepper b').allInnerTexts()).map(Number);
  // In the first round the late page has never heard of the stage; in the second it has, and then
  // lost contact.
  for (const [length, message] of [
    ['42:00', 'Wrap up'],
    ['43:00', 'Two more questions'],
  ] as const) {
    const lengthField = (await panelOf(desk, 'Timer')).getByLabel('Length');
    await lengthField.fill(length);
    await lengthField.press('Enter');
    await timer.getByText(length, { exact: true }).waitFor();
    const [speed, size] = (await speedAndSize(desk)) as [number, number];
    await (await panelOf(desk, 'Prompter')).getByLabel('Size up').click();
    while ((await speedAndSize(desk))[1] === size);
    await (await panelOf(late, 'Timer')).getByLabel('Message to the stage').fill(message);
    await late.keyboard.press('Enter');
    const faster = (await panelOf(late, 'Prompter')).getByLabel('Speed up');
    await faster.click();
    // Only now can the late page be heard. The length set by the desk must survive, which shows
    // that no outdated idea of the whole stage is sent along with the message.
    channel.open();
    await timer.getByText(message).waitFor();
    assert.equal(await timer.getByText(length, { exact: true }).count(), 1);
    // Arrays are compared as text, since two separate arrays are never equal by themselves.
    while (String(await speedAndSize(late)) !== String(await speedAndSize(desk)));
    await faster.click();
    while ((await speedAndSize(desk))[0] === speed);
    // `faster` was clicked twice, but the speed may rise by 5 only: the click made without contact
    // doesn't count here. From 50 and 68 the desk has to reach 55 and 72.
    assert.deepEqual(await speedAndSize(desk), [speed + 5, size + 4]);
    // The new gate has to be in place before the cut, or the page would reconnect through the open
    // one.
    channel = gate();
    cut();
    await late.getByText('nothing is heard of other controllers').waitFor();
  }
  await Promise.all([desk, timer, late].map((page) => page.close()));
});

test("a team's prompter follows the last word, also when the one before was longer on its way", async () => {
  const token = await teamToken();
  const prompter = await open(`/prompter/${token}`);
  const controller = await connectPage(server.url, { token: account.token });
  controller.emit('broadcast:status', { active: true, token });
  const script = ['first', 'second'].map((rowId) => ({ rowId, title: rowId, text: 'Wind easing by the evening.' }));
  const jumpTo = (rowId: string, generatedAt: number, age: number) => {
    const steering = { sourceId: rowId, ownerId: 'desk', rowId, generatedAt, age };
    controller.emit('stage-timer:update', { timer: {}, script, prompter: steering });
  };
  // Judged by arrival minus age, `second` would seem 900 ms old and lose to `first`, which claims
  // to be fresh. By the sender's own clock it is later, 1200 against 1000, and has to win. A text
  // that has moved up shows that it did.
  jumpTo('first', 1000, 0);
  jumpTo('second', 1200, 900);
  await prompter.waitForFunction(
    "new DOMMatrix(getComputedStyle(document.querySelector('.script')).transform).m42 < 0",
  );
  controller.disconnect();
  await prompter.close();
});

test('a display counts on while the server is away, says so, and a new server learns it all again', async () => {
  const desk = await open('/controller', 1366, 768);
  const display = await open('/stage-timer');
  await desk.getByRole('tab', { name: 'Timer' }).click();
  await desk.getByRole('tabpanel').getByLabel('Length').filter({ visible: true }).fill('40:00');
  await desk.keyboard.press('Enter');
  const clickedAt = Date.now();
  await desk.getByRole('button', { name: 'Start' }).click();
  const startedAt = Date.now();
  await display.getByText(/^3\d:/).waitFor();

  await server.kill();
  await display.getByText(/^No contact with the controller since/).waitFor();
  server = await startTestServer({ desktop: true, folder: server.folder, env: { PORT: new URL(server.url).port } });
  await display.getByText(/^No contact/).waitFor({ state: 'detached' });
  const late = await open('/stage-timer');
  await late.getByText(/^Ends/).waitFor();
  await countTogether([display, late]);
  let [count, most] = [0, 0];
  do {
    // 2400 is 40:00 in seconds, so ten seconds after the start the timer should read about 2390.
    // The upper bound is taken before the timer is read and the lower one after it, so a slow read
    // widens the range.
    most = 2400 - (Date.now() - startedAt) / 1000;
    count = await secondsOn(late);
  } while (count > most + 3); // as long as the page is too busy to count on
  const least = 2400 - (Date.now() - clickedAt) / 1000;
  assert.ok(count > least - 3, `${count}, less than ${least}`);
  await Promise.all([desk, display, late].map((page) => page.close()));
});
