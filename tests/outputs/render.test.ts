/*
 * Drives render pages in a browser and checks what they put on air: graphics that come, change and
 * leave, clips and stills with their timing and sound, and camera backgrounds. Commands reach a
 * page in two ways, by the server's update route as in a live show, or by the page's own hooks.
 * All tests share one server, account and browser, so the air is cleared before each of them.
 * Clips are made with ffmpeg and handed to the page in place of its stream requests, which lets a
 * test delay or refuse them.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, beforeEach, test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import type { Browser, Page, Route } from 'playwright-core';
import type { AirReport } from '../../app/shared/protocol.ts';
import { connectPage, postJson, registerAccount, type TestAccount } from '../support/accounts.ts';
import { hearsHub } from '../support/hearsHub.ts';
import { launchBrowser } from '../support/launchBrowser.ts';
import { PATIENCE_MS } from '../support/patience.ts';
import { startTestServer, type TestServer } from '../support/startTestServer.ts';

let server: TestServer;
let account: TestAccount;
let browser: Browser;
before(async () => {
  server = await startTestServer({ desktop: true });
  account = await registerAccount(server.url, 'ann@example.com');
  browser = await launchBrowser();
});
after(async () => {
  await browser?.close();
  await server?.stop();
});

// What a test left on air would come back on the next page.
beforeEach(() => postJson(`${server.url}/api/clear-all`, {}, account.headers));

const send = (command: object) => postJson(`${server.url}/api/update`, command, account.headers);

/** Opens a render page; one that takes part in the show is connected when this is done. */
async function openOutput(path: string): Promise<Page> {
  const page = await browser.newPage({ viewport: { width: 1920, height: 1080 } });
  // Listening starts before the page is opened, or its connection could be missed. For a headless
  // page this is false, and waiting for it ends at once.
  const connected = !path.includes('headless') && hearsHub(page);
  await page.goto(server.url + path);
  await page.waitForFunction('window.__torvaReady');
  await connected;
  return page;
}

/** What the only graphic on the output reads as. */
const shown = (page: Page) => page.frameLocator('#graphics iframe:not(.waiting)').locator('body');
/**
 * Frames that are still waiting count too, unlike in the locator above, so zero means that nothing
 * is left, not just that nothing is seen.
 */
const count = (page: Page, graphics: number) =>
  page.waitForFunction(`document.querySelectorAll('#graphics iframe').length === ${graphics}`);
/** What the account's only output says is on air, after all that was sent before. */
async function toldOnAir(): Promise<AirReport['graphics']> {
  // Other messages of the same name carry no graphics and are passed over. An empty list is still
  // an answer, since an empty array is truthy.
  const controller = await connectPage(server.url, { token: account.token });
  const told = new Promise<AirReport['graphics']>((heard) =>
    controller.on('template:size', ({ graphics }) => graphics && heard(graphics)),
  );
  controller.emit('template:size', { itemId: 'air', asks: true });
  const graphics = await told;
  controller.disconnect();
  return graphics;
}
/** Calls a hook of the page as the engine and the exporter do. */
const call = (page: Page, hook: string, argument: unknown) =>
  page.evaluate(`window.__torva${hook}(${JSON.stringify(argument)})`);

test('a graphic plays in, changes in place, and goes, however often it is told', async () => {
  const page = await openOutput(`/1/${account.render_token}`);
  const command = { itemId: '1', template: 'RU3/RU3.html', f0: 'Ada Exmaple', animation: 'animate-in' };
  // Told twice at the same time, it must still come once, which the count of one further down
  // proves.
  await Promise.all([send(command), send(command)]);
  await shown(page).getByText('Ada Exmaple').first().waitFor();
  // Neither template nor animation is given, so this can only change the graphic that is already
  // there.
  await send({ itemId: '1', f0: 'Ada Example' });
  await shown(page).getByText('Ada Example').first().waitFor();
  // No font could show these letters apart.
  await send({ ...command, f0: '김민준'.normalize('NFD') });
  // The name was sent as nine separate letters and has to arrive as three composed syllables.
  await shown(page).getByText('김민준'.normalize('NFC')).first().waitFor();
  await count(page, 1);
  // This one is for the other output. If it came here, the count below would never get to zero.
  await send({ ...command, itemId: '2', renderTarget: 2 });
  const out = { itemId: '1', animation: 'animate-out' };
  await Promise.all([send(out), send(out)]);
  await count(page, 0);
  await page.close();
});

test('a command that can’t be read puts nothing on air, breaks no page, and the operator hears of it', async () => {
  const page = await openOutput(`/1/${account.render_token}`);
  const broken: Error[] = [];
  page.on('pageerror', (error) => broken.push(error));
  const controller = await connectPage(server.url, { token: account.token });
  // The answer names the row in trouble, and it has to be heard from before the command is sent.
  const trouble = new Promise((heard) => controller.on('template:size', (told) => told.trouble && heard(told.row)));
  await send({ itemId: '1', template: 'RU3/RU3.html', animation: 'animate-in', instanceTransform: {} });
  assert.equal(await trouble, '1');
  // The count is zero from the start, so it says something only because the trouble was awaited
  // first.
  await count(page, 0);
  assert.deepEqual(broken, []);
  controller.close();
  await page.close();
});

test('a graphic played again while it leaves stays', async () => {
  const page = await openOutput(`/2/${account.render_token}`);
  const command = { itemId: '1', template: 'RU3/RU3.html', f0: 'Ada', renderTarget: 2 };
  await send({ ...command, animation: 'animate-in' });
  await shown(page).getByText('Ada').first().waitFor();
  await send({ ...command, animation: 'animate-out' });
  // Nothing is awaited between leaving and coming back but the server's answer, so the graphic is
  // called again while it is still on its way out.
  await send({ ...command, f0: 'Bea', animation: 'animate-in' });
  await shown(page).getByText('Bea').first().waitFor();
  // A removal left over from the earlier exit would strike by the time the graphic is stable, and
  // the count would show it.
  await call(page, 'WaitForItemStable', '1');
  await count(page, 1);
  await page.close();
});

test('what was on air first lies behind, in whatever order a page that was loaded again hears of it', async () => {
  const page = await openOutput(`/1/${account.render_token}`);
  const command = { template: 'RU3/RU3.html', animation: 'animate-in' };
  // The one sent first has been on air for 2 seconds and the other for 90, so the order of arrival
  // is the opposite of the order in which they must lie.
  await send({ ...command, itemId: '1', f0: 'Front', airedFor: 2000 });
  await send({ ...command, itemId: '2', f0: 'Behind', airedFor: 90_000 });
  await page.locator('#graphics iframe:not(.waiting)').nth(1).waitFor();
  // The point is the middle of a page of 1920 by 1080. The browser names the topmost frame there,
  // and its index turns it into a locator.
  const inFront = page.locator('#graphics iframe').nth(
    await page.evaluate<number>(`[...document.querySelectorAll('#graphics iframe')]
      .indexOf(document.elementFromPoint(960, 540))`),
  );
  await inFront.contentFrame().getByText('Front').first().waitFor();
  for (const itemId of ['1', '2']) await send({ ...command, itemId, animation: 'animate-out' });
  await count(page, 0);
  await page.close();
});

test('a graphic that the painted page can’t load leaves its output’s other pages, and nothing behind', async () => {
  const [painted, plain] = [
    await openOutput(`/1/${account.render_token}?ndi=1`),
    await openOutput(`/1/${account.render_token}`),
  ];
  const isShown = shown(plain).getByText('Ada').first().waitFor();
  // The painted page's request is held until the plain page shows the graphic. Its failure thus
  // comes when there is something to take off the other page.
  await painted.route('**/RU3.html*', (route) => isShown.then(() => route.abort()));
  await send({ itemId: '1', template: 'RU3/RU3.html', f0: 'Ada', animation: 'animate-in' });
  await isShown;
  for (const page of [plain, painted]) await count(page, 0);
  await Promise.all([painted.close(), plain.close()]);
});

test('a picture in a field costs the output no connection when it tells what is on air', async () => {
  const page = await openOutput(`/1/${account.render_token}`);
  // The page is connected by now, so a socket seen from here on means that it lost its connection
  // and made another.
  const again: unknown[] = [];
  page.on('websocket', (socket) => again.push(socket));
  // The picture has 1,500,000 characters, more than the million bytes that Socket.IO accepts in
  // one message by default; a larger one closes the connection. An output that reported its
  // commands whole would run into that.
  await send({
    itemId: '1',
    template: 'RU3/RU3.html',
    f0: 'Ada',
    picture: 'x'.repeat(1_500_000),
    animation: 'animate-in',
  });
  await shown(page).getByText('Ada').first().waitFor();
  const [graphic] = await toldOnAir();
  assert.equal(graphic!.command.f0, 'Ada');
  assert.equal(again.length, 0);
  await page.close();
});

test('thirty graphics in and out at random leave nothing behind', async () => {
  const page = await openOutput(`/1/${account.render_token}`);
  const templates = [
    'RU3/RU3.html',
    'Ticker/Ticker.html',
    'Clock/clock.html',
    'NewsBadge/wrapper.html',
    'Start/Start.html',
  ];
  const session = await page.context().newCDPSession(page);
  // Garbage is collected before counting, so that what is merely not cleared away yet doesn't look
  // as if it were held.
  const held = async () => {
    await session.send('HeapProfiler.collectGarbage');
    const { documents, jsEventListeners } = await session.send('Memory.getDOMCounters');
    return { documents, jsEventListeners };
  };
  // The templates go round by index, so r7 gets the third, the clock, and each of the five is used
  // six times. They leave in another order than they came.
  const turn = async () => {
    const rows = Array.from({ length: 30 }, (_, index) => ({ itemId: `r${index}`, template: templates[index % 5] }));
    for (const row of rows) await send({ ...row, animation: 'animate-in' });
    for (const row of rows.toSorted(() => Math.random() - 0.5)) await send({ ...row, animation: 'animate-out' });
    assert.deepEqual(await toldOnAir(), []);
    await count(page, 0);
  };
  // The first turn is there to warm up: what a page keeps after first use is in the count before
  // the second turn, which may then add next to nothing.
  await turn();
  const before = await held();
  await turn();
  // The browser lets go of a page when it finds the time.
  for (const until = Date.now() + PATIENCE_MS; ; await setTimeout(100)) {
    const afterwards = await held();
    // With 4 documents before, 5 are accepted and 6 are not; listeners may grow by 20.
    const isLeft =
      afterwards.documents > before.documents + 1 || afterwards.jsEventListeners > before.jsEventListeners + 20;
    if (!isLeft) break;
    assert.ok(Date.now() < until, JSON.stringify({ before, afterwards }));
  }
  await page.close();
});

test('the exporter drives a page of its own, apart from the live show', async () => {
  const page = await openOutput(`/1/${account.render_token}?headless=1`);
  // This goes to the same output of the same account, and a headless page must not take it up.
  await send({ itemId: 'live', template: 'RU3/RU3.html', animation: 'animate-in' });
  const payload = {
    itemId: 'rec_1',
    template: 'RU3/RU3.html',
    f0: 'Exported',
    placement: { x: 96, y: 96, origin: 'top-left' },
  };
  await call(page, 'HandleUpdate', payload);
  await call(page, 'WaitForItemStable', payload.itemId);
  const frame = page.frames().find((frame) => frame.url().includes('/templates/'))!;
  // The page itself is one of its frames, so two means one graphic: the exported one, without the
  // live one.
  assert.equal(page.frames().length, 2);
  assert.ok(await frame.evaluate('window.ografComponent !== undefined'));
  await page.close();
});

const QUICK = ['-deadline', 'realtime', '-cpu-used', '8'];

/**
 * It writes into the server's folder, so the server must be running. The file is named by its
 * length, and ffmpeg doesn't overwrite unasked: each test needs a length of its own, here 5, 30,
 * 20 and 60.
 */
function makeClip(seconds: number): Buffer {
  const picture = ['-f', 'lavfi', '-i', `testsrc=size=64x36:rate=25:duration=${seconds}`];
  const file = join(server.folder, `${seconds}.webm`);
  execFileSync('ffmpeg', ['-v', 'error', ...picture, '-c:v', 'libvpx', ...QUICK, file]);
  return readFileSync(file);
}

test('a clip waits for its start, tells its frame rate and its end', async () => {
  const clip = makeClip(5);
  const page = await openOutput(`/1/${account.render_token}?ndi=1`);
  await page.route('**/stream?*', (route) => route.fulfill({ body: clip, contentType: 'video/webm' }));
  const records: { kind: string; sourceFps?: number; ago?: number }[] = [];
  // Diagnostics are JSON behind a fixed mark. A line without the mark leaves the second part
  // undefined and is skipped.
  page.on('console', (line) => {
    const [, record] = line.text().split('[Torva Diagnostic] ');
    if (record) records.push(JSON.parse(record));
  });
  const ndiVideo = { action: 'play', connectionId: 3, path: 'a b.webm' };
  await call(page, 'HandleUpdate', { itemId: 'clip', ndiVideo });
  // A waiting video isn't visible, so this asks only that it is attached. The handle outlives its
  // removal and is read again below.
  const video = (await page.waitForSelector('#media video.waiting', { state: 'attached' }))!;
  // The name of another item must start nothing; the clip goes on waiting for its own.
  assert.equal(await call(page, 'StartNdiVideo', 'other'), false);
  assert.ok(await call(page, 'StartNdiVideo', 'clip'));
  await page.locator('#media video').waitFor({ state: 'detached' });
  assert.equal(await video.getAttribute('class'), '', 'it was shown');
  // The record with a frame rate turns into that number and any other into its kind, so this
  // checks the values and their order at once: 25 first, then the end.
  assert.deepEqual(
    records.filter(({ kind }) => kind !== 'video-sync-sample').map(({ kind, sourceFps }) => sourceFps ?? kind),
    [25, 'playback-ended'],
  );
  // The clip lasts 5 seconds, so its end must point back more than 4 of them.
  assert.ok(records.at(-1)!.ago! > 4000, 'it tells which one ended');

  // It was over before its page came back.
  await call(page, 'HandleUpdate', { itemId: 'clip', ndiVideo: { ...ndiVideo, trimStart: 9 } });
  // Nine seconds into a clip of five there is nothing to show, so it has to go without ever being
  // started.
  await page.locator('#media video').waitFor({ state: 'detached' });

  const dot = Buffer.from('R0lGODlhAQABAIAAAP8AAAAAACwAAAAAAQABAAACAkQBADs=', 'base64');
  // The route added last is asked first, so this one answers in place of the clip. It holds the
  // picture back for 1.5 seconds.
  await page.route('**/stream?*', (route) => setTimeout(1500).then(() => route.fulfill({ body: dot })));
  // A length of 3 with 2 already gone leaves one second. Counted from the command instead of the
  // picture, it would be over before the picture came.
  const still = { ...ndiVideo, mediaType: 'image', duration: 3, trimStart: 2 };
  const isOver = page.waitForEvent('console', (line) => line.text().includes('playback-ended'));
  await call(page, 'HandleUpdate', { itemId: 'still', ndiVideo: still });
  const image = (await page.waitForSelector('#media img', { state: 'attached' }))!;
  await isOver;
  assert.equal(await image.getAttribute('class'), '', 'its length counts from its picture');
  assert.ok(records.at(-1)!.ago! >= 990);
  await page.close();
});

test('a clip that was held up catches up with its sound, which goes by the clock', async () => {
  const clip = makeClip(30);
  const page = await openOutput(`/1/${account.render_token}?ndi=1`);
  await page.route('**/stream?*', (route) => route.fulfill({ body: clip, contentType: 'video/webm' }));
  await call(page, 'HandleUpdate', { itemId: 'clip', ndiVideo: { action: 'play', connectionId: 3, path: 'a.webm' } });
  // by then it knows its steady run, with which it compares itself
  const runs = page.waitForEvent('console', (line) => line.text().includes('source-frame-rate'));
  await call(page, 'StartNdiVideo', 'clip');
  await runs;
  // How far the clip lies behind the clock, give or take a constant. Only changes in it mean
  // anything.
  const late = `performance.now() / 1000 - document.querySelector('#media video').currentTime`;
  // The lag is taken after 400 ms of standing still, just before the clip goes on, when it is
  // greatest.
  const heldUp = await page.evaluate(`new Promise((goesOn) => {
    const video = document.querySelector('#media video');
    video.pause();
    setTimeout(() => {
      goesOn(${late});
      video.play();
    }, 400);
  })`);
  // At normal speed the lag would stay as it is. If it was 10.4 after the pause, it has to fall
  // below 10.1, which needs the clip to run faster or jump ahead.
  await page.waitForFunction(`${late} < ${heldUp} - 0.3`);
  await page.close();
});

test('a clip taken out before it is seen never comes, and what it was to replace stays', async () => {
  const clip = makeClip(20);
  const page = await openOutput(`/1/${account.render_token}?ndi=1`);
  let bringLate = () => {};
  const isWanted = new Promise<void>((wanted) => {
    bringLate = wanted;
  });
  // Only the request for the late clip is held; the first one gets its pictures at once.
  await page.route('**/stream?*', async (route) => {
    if (route.request().url().includes('late')) await isWanted;
    await route.fulfill({ body: clip, contentType: 'video/webm' });
  });
  const play = async (itemId: string) => {
    const place = { sourceGroupId: 'picture', replaceGroupOnReady: true };
    const ndiVideo = { action: 'play', connectionId: 3, path: `${itemId}.webm`, mediaType: 'video', ...place };
    await call(page, 'HandleUpdate', { itemId, ndiVideo });
    return call(page, 'StartNdiVideo', itemId);
  };
  assert.ok(await play('first'));
  // This can't be awaited yet, since its pictures come only after bringLate. A start that fails
  // counts as not having come.
  const hasCome = play('late').catch(() => false);
  const late = (await page.waitForSelector('#media video.waiting', { state: 'attached' }))!;
  await call(page, 'HandleUpdate', { itemId: 'late', ndiVideo: { action: 'stop' } });
  bringLate();
  await page.waitForFunction((video) => !video.isConnected, late);
  // It still has the class it was made with, so it was never shown on its way out.
  assert.equal(await late.getAttribute('class'), 'waiting');
  assert.equal(await hasCome, false);
  // The first clip must still be there, or the query would throw, and no fade may be running on
  // it.
  assert.equal(await page.evaluate(`document.querySelector('#media video').getAnimations().length`), 0);
  await page.close();
});

test('a camera that opens once something else was chosen stays off, and one that is gone can be chosen again', async () => {
  const page = await openOutput(`/1/${account.render_token}`);
  // Each request for a camera is kept with the two ways to settle it, so the test decides when one
  // opens or fails and can count how often the page asked.
  await page.evaluate(`{
    window.asked = [];
    navigator.mediaDevices.getUserMedia = () => new Promise((open, fail) => asked.push({ open, fail }));
    window.camera = document.createElement('canvas').captureStream();
  }`);
  const choose = (mode: string) => {
    const background = { mode, deviceId: 'desk', renderTarget: 'both' };
    return postJson(`${server.url}/api/settings/render-background`, background, account.headers);
  };
  await choose('video-input');
  await page.waitForFunction('asked.length === 1');
  await choose('chroma-green');
  await page.waitForFunction(`document.getElementById('background').style.background`);
  // The camera opens after green was chosen. The short timeout gives the page a turn to deal with
  // it.
  await page.evaluate('asked[0].open(camera); new Promise((done) => setTimeout(done, 0))');
  // Not showing the camera isn't enough: its track must be stopped, or the device would stay in
  // use.
  assert.equal(await page.evaluate('camera.getTracks()[0].readyState'), 'ended');
  assert.equal(await page.locator('#background video').count(), 0);

  await choose('video-input');
  await page.waitForFunction('asked.length === 2');
  await page.evaluate(`asked[1].fail(new Error('It is in use'))`);
  // The same choice as before must lead to a new request, as the last one failed.
  await choose('video-input');
  await page.waitForFunction('asked.length === 3');

  // Its cable was pulled out, and is back.
  await page.evaluate(`asked[2].open(camera = document.createElement('canvas').captureStream())`);
  await page.locator('#background video:not(.waiting)').waitFor();
  // Stopping a track by script raises no ended event, so the page can't rely on one to learn that
  // the camera is gone.
  await page.evaluate('camera.getTracks()[0].stop()');
  await page.waitForFunction('!camera.active');
  await choose('video-input');
  await page.waitForFunction('asked.length === 4');
  await choose('transparent');
  await page.close();
});

/** Longer than a clip that broke off gives it, and shorter than it waits. */
const SLOW_SOURCE_MS = 2000;

test('a clip whose pictures break off goes on with its sound, and leaves when there are no more', async () => {
  const clip = makeClip(60);
  const page = await openOutput(`/1/${account.render_token}?ndi=1`);
  let answer = (route: Route) => route.fulfill({ body: clip, contentType: 'video/webm' });
  // The route looks up the answer at each request, so assigning another one changes how the source
  // behaves from then on.
  await page.route('**/stream?*', (route) => answer(route));
  const ndiVideo = { action: 'play', connectionId: 3, path: 'a.mov', trimStart: 2 };
  await call(page, 'HandleUpdate', { itemId: 'clip', ndiVideo });
  await call(page, 'StartNdiVideo', 'clip');
  // Counts every painted frame in which no video is shown, so even a short hole between two clips
  // is found.
  await page.evaluate(`{
    window.gaps = 0;
    const look = () => {
      if (!document.querySelector('#media video:not(.waiting)')) window.gaps++;
      requestAnimationFrame(look);
    };
    look();
  }`);
  // An error event stands for the broken stream, and the pause keeps the old element from playing
  // on behind it.
  const breakOff = () =>
    page.evaluate(`{
      const video = document.querySelector('#media video');
      video.pause();
      video.dispatchEvent(new Event('error'));
    }`);

  // by then it knows its steady run, with which the next one compares itself
  await page.waitForFunction(`document.querySelector('#media video').currentTime > 3.2`);
  const atOnce = answer;
  // The replacement takes two seconds, so that the mute below falls while it is still loading. It
  // has to carry over to the new video.
  answer = (route) => setTimeout(SLOW_SOURCE_MS).then(() => atOnce(route));
  await breakOff();
  await call(page, 'HandleUpdate', { itemId: 'clip', ndiVideo: { action: 'mute', muted: true } });
  // The first video was asked for from second 2. One with another start is the replacement, which
  // goes on from a later place.
  await page.locator('#media video:not([src$="start=2"]):not(.waiting)').waitFor();
  await page.waitForFunction(`document.querySelector('#media video:not(.waiting)').playbackRate > 1`);
  assert.equal(await page.evaluate('gaps'), 0);
  const [goesOn] = await toldOnAir();
  assert.equal(goesOn!.command.ndiVideo!.muted, true);

  // Nothing breaks off, and no more comes either.
  answer = atOnce;
  // Timers between 5 and 10 seconds fire at once in this page, so the test needn't sit through
  // them. Shorter and longer ones keep their time.
  await page.evaluate(`{
    const begin = setTimeout;
    window.setTimeout = (end, ms, ...given) => begin(end, ms > 5000 && ms < 10_000 ? 0 : ms, ...given);
  }`);
  // A stall without any error: the element says that it waits, and its own readyState hides the
  // browser's, so it never seems to recover.
  const hang = () =>
    page.evaluate(`{
      window.hanging = document.querySelector('#media video');
      hanging.pause();
      Object.defineProperty(hanging, 'readyState', { value: HTMLMediaElement.HAVE_CURRENT_DATA });
      hanging.dispatchEvent(new Event('waiting'));
    }`);
  await hang();
  await page.waitForFunction(`!hanging.isConnected && document.querySelector('#media video:not(.waiting)')`);

  // With every request refused there is nothing to go on with, and the clip must leave. Playing it
  // again afterwards shows that its name is free, and sets up the next round.
  for (const lose of [breakOff, hang]) {
    answer = (route) => route.abort();
    await lose();
    await page.waitForFunction(`!document.querySelector('#media video')`);
    answer = atOnce;
    await call(page, 'HandleUpdate', { itemId: 'clip', ndiVideo });
    await call(page, 'StartNdiVideo', 'clip');
  }
  await page.close();
});
