/*
 * Plays clips through a running server, with a controller page for the keys and output pages for
 * the pictures, and checks both against the commands that a hub socket hears. Server, browser,
 * socket and clip folder are made once and shared, and so is what the tests leave behind: the
 * first adds the source and the rows that later tests pick by position, so the order matters. Some
 * tests press keys as an operator would, others post commands to the server or call functions in
 * the output page. The last one deletes the folder of the two main clips.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdirSync, renameSync, rmSync, statSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { Browser, Route } from 'playwright-core';
import type { Socket } from 'socket.io-client';
import type { GraphicCommand } from '../../app/shared/protocol.ts';
import { connectPage, postJson } from '../support/accounts.ts';
import { keepOnAir, pressKey } from '../support/atController.ts';
import { FAKE_TEAM } from '../support/fakeTeam.ts';
import { hearsHub } from '../support/hearsHub.ts';
import { launchBrowser } from '../support/launchBrowser.ts';
import { startDesk } from '../support/startDesk.ts';
import type { TestServer } from '../support/startTestServer.ts';

// Clips from the operator's side: found in a folder, played from rows, and seen in a browser that shows an output.
let server: TestServer;
let browser: Browser;
let output: Socket;
let renderToken: string;
let folder: string;

// The socket joins with the render token, as an output page does, so tests can listen for commands
// on it and also report trouble in an output's name.
before(async () => {
  const desk = await startDesk();
  server = desk.server;
  renderToken = desk.operator.render_token;
  output = await connectPage(server.url, { renderToken });
  browser = await launchBrowser();
  folder = join(server.folder, 'Clips');
  mkdirSync(join(folder, 'Regatta'), { recursive: true });
  makeClip('Regatta/boats_夜_take_1.mp4', 'red');
  makeClip('Regatta/boats_夜_take_2.mp4', 'blue');
});
// The optional calls matter when the setup fails halfway: what was never made is skipped, and the
// first error stays the one that is reported.
after(async () => {
  await browser?.close();
  output?.close();
  await server?.stop();
});

/** Long enough that none ends before a busy machine has looked. */
function makeClip(name: string, colour: string, seconds = 600): void {
  const picture = ['-f', 'lavfi', '-i', `color=${colour}:size=320x180:rate=5:duration=${seconds}`];
  // The tone ends after 30 seconds, but without -shortest ffmpeg writes on until the longer input
  // is over. A clip of 600 seconds therefore lasts 600, which its row shows as 10:00.
  const tone = ['-f', 'lavfi', '-i', 'sine=frequency=440:duration=30'];
  const codecs = ['-c:v', 'libx264', '-preset', 'ultrafast', '-pix_fmt', 'yuv420p', '-c:a', 'aac'];
  // Blocks until ffmpeg is done and throws when it fails. The -y lets a test write a new clip over
  // an old one of the same name, which the last test relies on.
  execFileSync('ffmpeg', ['-y', '-loglevel', 'error', ...picture, ...tone, ...codecs, join(folder, name)]);
}

/** In the page that shows the output: pictures without any clip, from the first clip on. */
const COUNT_GAPS = `{
  window.gaps = 0;
  let begun = false;
  const look = () => {
    const isSeen = document.querySelector('#media > video:not(.waiting)') !== null;
    begun ||= isSeen;
    if (begun && !isSeen) window.gaps++;
    requestAnimationFrame(look);
  };
  look();
}`;

// Leaves its source and its two rows behind: later tests take row 0 for take_1 and row 1 for
// take_2, and post commands with connectionId 1.
test('somebody new adds a folder, finds two clips, plays one after the other without a gap, and takes the last one out', async () => {
  const shown = await browser.newPage();
  await shown.goto(`${server.url}/1/${renderToken}`);
  await shown.evaluate(COUNT_GAPS);
  const page = await browser.newPage({ viewport: { width: 1366, height: 768 } });
  await page.goto(`${server.url}/controller`);
  await page.getByRole('tab', { name: 'Media' }).click();
  // Playwright refuses to click when a name fits several elements, so last() settles on one.
  await page.getByRole('button', { name: 'Add one under Set up, Connections' }).last().click();
  // Without exact, the name would also fit the button pressed just before, which contains the same
  // word.
  await page.getByRole('button', { name: 'Connections', exact: true }).click();
  await page.getByRole('button', { name: 'Add a source' }).click();
  await page.getByRole('button', { name: /^Local Media Folder/ }).click();
  await page.getByLabel('Name', { exact: true }).fill('Disk');
  await page.getByLabel('Folder', { exact: true }).fill(folder);
  await page.getByRole('button', { name: 'Add', exact: true }).click();
  // The count appears once the folder has been read, so the dialog isn't closed on a source that
  // is still empty.
  await page.getByText('2 clips').waitFor();
  await page.getByRole('button', { name: 'Close' }).click();
  await page.getByRole('button', { name: /^boats.*take_1/ }).waitFor();
  // The words that follow are typed at the page and not into a named field, so this key has to put
  // the cursor into the search.
  await page.keyboard.press('/');
  // Typed with a space where the file name has an underscore, so the search has to find both words
  // separately. Enter then adds the row; the second clip is added by a click instead.
  await page.keyboard.type('夜 take_1');
  await page.keyboard.press('Enter');
  await page.getByLabel('Find media').fill('take_2');
  await page.getByRole('button', { name: /^boats.*take_2/ }).click();
  const rows = page.locator('.run .row');
  // The second row with its length proves that both rows are there and that the file has been
  // measured.
  await rows.nth(1).getByText('10:00').waitFor();

  const told: (string | undefined)[] = [];
  // Listening starts before the first key, or the first play could be missed. A command without
  // ndiVideo is noted as undefined and would break the comparisons below.
  output.on('update:render1', ({ ndiVideo }: GraphicCommand) => told.push(ndiVideo?.action));
  await rows.nth(0).click();
  // Changes the end of the first row only, from 10:00 to 9:00, so the clip is played with an
  // edited range.
  await page.getByLabel('To', { exact: true }).fill('9:00');
  await page.keyboard.press('Enter');
  await pressKey(page, 'F1');
  // A video keeps the class waiting until its pictures are to be seen, so this locator means a
  // visible clip and not just a loaded one.
  const seen = shown.locator('#media > video:not(.waiting)');
  await seen.waitFor();
  await pressKey(page, 'F3');
  await shown.locator('#media > video[src*="take_2"]:not(.waiting)').waitFor();
  // The count of gaps is read only after the older clip has left the page, as a gap could still
  // open until then.
  await shown.locator('#media > video[src*="take_1"]').waitFor({ state: 'detached' });
  // Two plays and no stop: the second clip takes over from the first by itself. A single frame
  // without a visible clip would make the number 1.
  assert.deepEqual([told, await shown.evaluate('gaps')], [['play', 'play'], 0]);

  // A controller that comes later knows the clip, and leaves it alone.
  const later = await (await browser.newContext()).newPage();
  // Its browser context shares no storage with the first page, so what it knows about the clip has
  // to come from the server.
  await later.goto(`${server.url}/controller`);
  await later.getByLabel('Output 1', { exact: true }).getByText('ON AIR').waitFor();
  await later.locator('.run .row.air').getByText('take_').waitFor();
  await later.close();
  // The list is still the one from before, so a command caused by the new controller would show up
  // here as a third entry.
  assert.deepEqual(told, ['play', 'play']);

  await pressKey(page, 'F2');
  await seen.waitFor({ state: 'detached' });
  await page.getByLabel('Output 1', { exact: true }).getByText('Clear').waitFor();
  assert.deepEqual(told, ['play', 'play', 'stop']);

  await Promise.all([shown.close(), page.close()]);
});

// The test plays the part of the output: it reports over the socket that the clip came too late,
// and then waits for the controller to play it again by itself.
test('a transparent clip that an output could not show in time comes once its light copy is ready', async () => {
  // The colour is half transparent, and format=argb keeps that alpha channel up to the encoder.
  const red = ['-f', 'lavfi', '-i', 'color=red@0.5:size=64x36:rate=25:duration=2,format=argb'];
  execFileSync('ffmpeg', ['-loglevel', 'error', ...red, '-c:v', 'qtrle', join(folder, 'sail.mov')]);
  const page = await browser.newPage();
  await page.goto(`${server.url}/controller`);
  await page.getByRole('tab', { name: 'Media' }).click();
  await page.getByRole('button', { name: 'sail.mov', exact: true }).click();
  const row = page.locator('.run .row', { hasText: 'sail.mov' });
  await row.click();
  await page.getByRole('button', { name: 'Transparent' }).click();
  // Set up before any trouble is reported, because once() hears only what arrives after it was
  // called.
  const played = new Promise<GraphicCommand>((resolve) => output.once('update:render1', resolve));
  // The row's own key ties the report to this clip, and isLate tells lateness apart from a clip
  // that can't be played at all.
  const trouble = { row: await row.getAttribute('data-key'), trouble: 'was not ready in time', isLate: true };
  await page.route(/prepare=1/, () => {}); // the copy takes its time
  output.emit('template:size', { itemId: 'air', ...trouble });
  const waiting = page.getByText('is still being made ready');
  await waiting.waitFor();
  output.emit('template:size', { itemId: 'air', ...trouble }); // the other output
  // The message is on the page by now, so the copy may go on: requests for it reach the server
  // again.
  await page.unroute(/prepare=1/);
  assert.equal((await played).ndiVideo?.preserveAlpha, true);
  await waiting.waitFor({ state: 'detached' });
  // count() looks once and doesn't wait. That is enough here, since the clip has already been
  // played and the waiting message is gone.
  assert.equal(await page.getByText('was not ready in time').count(), 0, 'it comes all the same');
  // Leaves the output empty, as the next test waits for the word Clear and must not find an old
  // clip there.
  await postJson(`${server.url}/api/clear-all`, {});
  await page.close();
});

// The output page is opened with ndi=1, and the test itself does what the engine would do there,
// by calling the page's __torva functions.
test('a clip that an output can’t begin is neither on air nor played, and its source says why', async () => {
  const painted = await browser.newPage();
  await painted.goto(`${server.url}/1/${renderToken}?ndi=1`);
  const page = await browser.newPage();
  await page.goto(`${server.url}/controller`);
  const row = page.locator('.run .row', { hasText: 'take_2' });
  await row.click();
  const file = join(folder, 'Regatta/boats_夜_take_2.mp4');
  // Renamed only after the row has been chosen, so the controller still plays it and the failure
  // first shows in the output page.
  renameSync(file, `${file}.away`);
  await pressKey(page, 'F1');
  // Giving the clip up makes sense only once the video element has an error of its own, so that is
  // waited for first.
  await painted.waitForFunction(`document.querySelector('#media > video')?.error`);
  // the engine gives it up
  await painted.evaluate(`__torvaRemoveNdiVideo('${await row.getAttribute('data-key')}', 'unplayable')`);
  // The lookahead turns down any reason that begins with “its file”, so the message has to name
  // another cause.
  await page.getByText(/take_2.mp4 did not start: (?!its file)/).waitFor();
  await page.getByLabel('Output 1', { exact: true }).getByText('Clear').waitFor();
  // A clip that never began must not count as played, although it was on air for a moment.
  assert.equal(await row.getByText('Played').count(), 0);
  // Put back because later tests play take_2 again.
  renameSync(`${file}.away`, file);
  // so does a picture that no row plays
  const ndiVideo = { action: 'play', connectionId: 1, path: 'Regatta/harbour.png', mediaType: 'image' };
  // The item id belongs to no row, so the message can only take the name from the path of the
  // picture.
  await postJson(`${server.url}/api/update`, { itemId: 'from outside', renderTarget: 1, ndiVideo });
  await page.getByText('harbour.png did not start').waitFor();
  await Promise.all([painted.close(), page.close()]);
});

test('a clip is given up when nothing comes from its source, but not for what is only heard at the desk', async () => {
  const painted = await browser.newPage();
  // Installed before the page is opened, so the page's timers run on this clock from the start.
  await painted.clock.install();
  await painted.goto(`${server.url}/1/${renderToken}?ndi=1`);
  const page = await browser.newPage();
  await page.goto(`${server.url}/controller`);
  await page.locator('.run .row', { hasText: 'take_2' }).click();
  // The promise has to exist before the key is pressed, or a quick request would be over before
  // anybody waited for it.
  const ask = painted.waitForRequest(/take_2/);
  await painted.route(/take_2/, () => {}); // it accepts, and never answers
  // From here on, time in the page moves only through runFor, however long the machine takes for
  // the steps between.
  await painted.clock.pauseAt(Date.now() + 60_000); // a busy machine needs longer than the clip gets
  await pressKey(page, 'F1');
  // The waiting time is meant to run from the request, so the clock is not moved before the
  // request is out.
  await ask;
  // After 4 seconds there is a warning while the row still says Loading. After 8 more, 12 in all,
  // the clip is given up and the output is clear.
  await painted.clock.runFor(4000);
  await page.getByText('take_2.mp4 waits: nothing comes from its source').waitFor();
  await page.locator('.run .row.air').getByText('Loading').waitFor();
  await painted.clock.runFor(8000);
  await page.getByText('take_2.mp4 did not start: nothing comes from its source').waitFor();
  await page.getByLabel('Output 1', { exact: true }).getByText('Clear').waitFor();

  // The second half goes straight to the page: a sound with local audio switched on, whose file
  // can't be had.
  await painted.evaluate(`{
    __torvaHandleUpdate({ itemId: 'tone', ndiVideo: { action: 'play', connectionId: 99, path: 'gone.wav', mediaType: 'audio' } });
    __torvaSetNdiVideoLocalAudio('tone', true);
    __torvaStartNdiVideo('tone');
  }`);
  await painted.waitForFunction(`document.querySelector('#media > audio')?.error`);
  // The element has its error and still stands, where a clip on the output would have been given
  // up.
  assert.equal(await painted.locator('#media > audio').count(), 1);
  await Promise.all([painted.close(), page.close()]);
});

test('a still that is taken out before it has come takes nothing along', async () => {
  const red = ['-f', 'lavfi', '-i', 'color=red:size=64x36', '-frames:v', '1'];
  execFileSync('ffmpeg', ['-loglevel', 'error', ...red, join(folder, 'red.png')]);
  const shown = await browser.newPage();
  // Asked for before the page is opened, since the connection is made while it loads.
  const line = shown.waitForEvent('websocket');
  const hasJoined = line.then((hub) =>
    hub.waitForEvent('framesent', ({ payload }) => String(payload).includes('air:shown')),
  );
  // Commands are posted only after the page has sent its air:shown, so it is certainly connected
  // when the clip is played.
  await Promise.all([hasJoined, shown.goto(`${server.url}/1/${renderToken}`)]);
  const tell = (itemId: string, clip: object) =>
    postJson(`${server.url}/api/update`, { itemId, renderTarget: 1, ndiVideo: { connectionId: 1, ...clip } });
  // Both items share this group, and with replaceGroupOnReady the newer one pushes out the older
  // only when it is ready to be seen.
  const group = { action: 'play', sourceGroupId: 'picture', replaceGroupOnReady: true };
  await tell('boats', { ...group, path: join(folder, 'Regatta/boats_夜_take_1.mp4') });
  await shown.locator('#media > video:not(.waiting)').waitFor();
  // The executor of the promise runs at once, so come is already the real resolve when the route
  // below uses it. The empty function only satisfies the compiler.
  let come = (_: Route) => {};
  const asked = new Promise<Route>((resolve) => {
    come = resolve;
  });
  await shown.route(/red.png/, (route) => come(route));
  await tell('still', { ...group, path: join(folder, 'red.png'), mediaType: 'image' });
  const still = await asked;
  // The order is the point of the test: the still is stopped while its request hangs, and only
  // then does the picture arrive.
  await tell('still', { action: 'stop' });
  await still.continue();
  await shown.locator('#media > img').waitFor({ state: 'detached' });
  // An animation on the clip would mean that the late still had begun to replace it. If the clip
  // were gone, the result would be undefined and fail as well.
  assert.equal(await shown.evaluate(`document.querySelector('#media > video')?.getAnimations().length`), 0);
  await postJson(`${server.url}/api/clear-all`, {});
  await shown.close();
});

/** Notes how much was left of each clip in the moment before it was gone. */
const NOTE_ENDS = `{
  window.ends = [];
  const opacity = new Map();
  const look = () => {
    for (const [clip, left] of opacity) {
      if (clip.isConnected) continue;
      opacity.delete(clip);
      ends.push(left);
    }
    for (const clip of document.querySelectorAll('#media > video:not(.waiting)')) {
      opacity.set(clip, Number(getComputedStyle(clip).opacity));
    }
    requestAnimationFrame(look);
  };
  look();
}`;

// Playing again under the same item id must not cut the older copy short: the old one finishes its
// fade while the new one comes.
test('a clip that is taken out fades whole, also over its own end, and when it is played again meanwhile', async () => {
  const shown = await browser.newPage();
  await shown.goto(`${server.url}/1/${renderToken}`);
  // The page looks at each frame, so ends gets the last opacity a clip had while it stood: near 0
  // after a whole fade, near 1 after a hard cut.
  await shown.evaluate(NOTE_ENDS);
  const tell = (clip: object) =>
    postJson(`${server.url}/api/update`, { itemId: 'boats', renderTarget: 1, ndiVideo: { connectionId: 1, ...clip } });
  const clip = { action: 'play', path: join(folder, 'Regatta/boats_夜_take_1.mp4') };
  await tell({ ...clip, playbackDuration: 3 });
  // Past 2.4 of its 3 seconds, less than 0.6 seconds of film are left, so the fade meets the
  // clip's own end.
  await shown.waitForFunction(`document.querySelector('#media > video')?.currentTime > 2.4`);
  await tell({ action: 'stop' });
  await shown.waitForFunction('ends.length === 1');

  // This time without playbackDuration, so the film's end is far off and only the new play can
  // disturb the fade.
  await tell(clip);
  await shown.locator('#media > video:not(.waiting)').waitFor();
  await tell({ action: 'stop' });
  // Waits until the fade has visibly begun; otherwise the next play could arrive before there was
  // anything to interrupt.
  await shown.waitForFunction(`getComputedStyle(document.querySelector('#media > video')).opacity < 0.9`);
  await tell(clip);
  await shown.waitForFunction('ends.length === 2');
  const ends = (await shown.evaluate('ends')) as number[];
  // The highest value decides: with 0.05 and 0.8 the largest is 0.8, so one clip that was cut off
  // is enough to fail.
  assert.ok(Math.max(...ends) < 0.3, `${ends} was left of them`);
  await shown.locator('#media > video:not(.waiting)').waitFor();
  await postJson(`${server.url}/api/clear-all`, {});
  await shown.close();
});

test('a clip whose damage shows while it is made ready is not waited for', async () => {
  const url = join(server.folder, 'Damaged');
  mkdirSync(url);
  const path = join(url, 'cut off.mp4');
  const picture = ['-f', 'lavfi', '-i', 'testsrc2=size=320x180:rate=25:duration=4', '-pix_fmt', 'yuv420p'];
  // faststart puts the index at the front of the file, so it survives the cut and the film still
  // claims its full 4 seconds.
  execFileSync('ffmpeg', ['-y', '-loglevel', 'error', ...picture, '-movflags', '+faststart', path]);
  // Half of the bytes are gone, while trimStart 3.8 asks for pictures close to the end, which are
  // in the missing part.
  truncateSync(path, Math.floor(statSync(path).size / 2));
  const source = { name: 'Damaged', url, sourceType: 'local_folder' };
  const added = await postJson(`${server.url}/api/tricaster-connections`, source);
  const { connection } = (await added.json()) as { connection: { id: number } };
  const painted = await browser.newPage();
  const connected = hearsHub(painted);
  await painted.goto(`${server.url}/1/${renderToken}?ndi=1`);
  // A clip handed over before that moment would be removed again, since the server never heard of
  // it.
  await connected; // a page that connects is told to take out what the server doesn't know
  const clip = { action: 'play', connectionId: connection.id, path, mediaType: 'video', trimStart: 3.8 };
  // Only hands the clip over, without starting it, so the error has to come up during preparation.
  // A start after that must fail with a message that doesn't speak of an interruption.
  await painted.evaluate(`__torvaHandleUpdate(${JSON.stringify({ itemId: 'cut', ndiVideo: clip })})`);
  await painted.waitForFunction(`document.querySelector('#media > video')?.error`);
  // and not only when it was given up
  await assert.rejects(painted.evaluate(`__torvaStartNdiVideo('cut')`), /^(?!.*interrupted)/s);
  await painted.close();
});

test('operators hear of a clip whose pictures don’t come any more', async () => {
  const shown = await browser.newPage();
  await shown.goto(`${server.url}/1/${renderToken}`);
  const page = await browser.newPage();
  await page.goto(`${server.url}/controller`);
  await page.locator('.run .row').first().click();
  await pressKey(page, 'F1');
  await shown.locator('#media > video:not(.waiting)').waitFor();
  // The property on the element hides the browser's own readyState. Together with the event, the
  // page sees a video that has its current picture and no next one.
  await shown.evaluate(`{
    const video = document.querySelector('#media > video');
    Object.defineProperty(video, 'readyState', { value: HTMLMediaElement.HAVE_CURRENT_DATA });
    video.dispatchEvent(new Event('waiting'));
  }`);
  const hitch = page.getByText('take_1.mp4 stands still');
  await hitch.waitFor();
  await pressKey(page, 'F2');
  // The message belongs to the clip on air and has to go with it.
  await hitch.waitFor({ state: 'detached' });
  await shown.close();
  await page.close();
});

test('a browser that never got a clip leaves no older one standing once that is out', async () => {
  const [slow, quick] = await Promise.all([browser.newPage(), browser.newPage()]);
  // Inside these loops output is a page and hides the socket of the same name.
  for (const output of [slow, quick]) await output.goto(`${server.url}/1/${renderToken}`);
  const page = await browser.newPage();
  await page.goto(`${server.url}/controller`);
  await page.locator('.run .row').nth(0).click();
  await pressKey(page, 'F1');
  const clip = '#media > video:not(.waiting)';
  for (const output of [slow, quick]) await output.locator(clip).waitFor();
  // Only the slow page loses the second clip, so it goes on showing take_1 while the quick one
  // changes to take_2.
  await slow.route(/take_2/, () => {});
  await pressKey(page, 'F3');
  await quick.locator(`${clip}[src*="take_2"]`).waitFor();
  await pressKey(page, 'F2');
  // What is taken out is take_2, which this page never got; the take_1 it was to replace has to
  // leave too.
  await slow.locator(clip).waitFor({ state: 'detached' });
  await Promise.all([slow, quick, page].map((each) => each.close()));
});

test('a group goes out with what one of its clips was to replace', async () => {
  const shown = await browser.newPage();
  await shown.goto(`${server.url}/1/${renderToken}`);
  const page = await browser.newPage();
  await page.goto(`${server.url}/controller`);
  const rows = page.locator('.run .row');
  const keys = await Promise.all([0, 1].map((at) => rows.nth(at).getAttribute('data-key')));
  // The keys are attributes and thus strings, while the request names the rows by number. The same
  // body later takes the group apart again.
  const group = { bucketId: 'bay', itemIds: keys.map(Number) };
  await postJson(`${server.url}/api/playlist/couple`, group);
  await rows.nth(0).click();
  await pressKey(page, 'F1');
  const clip = shown.locator('#media > video:not(.waiting)');
  await clip.waitFor();
  await shown.route(/take_2/, () => {}); // it needs long
  await pressKey(page, 'F3');
  await rows.nth(1).getByText('ON AIR').waitFor();
  // Chooses the group by its heading. On the output take_1 still stands, because take_2 hasn't
  // come, and both must go.
  await page.getByText('2 rows on one timeline').click();
  await pressKey(page, 'F2');
  await clip.waitFor({ state: 'detached' });
  await page.getByLabel('Output 1', { exact: true }).getByText('Clear').waitFor();
  // The next test clicks single rows again, so the group must not outlast this one.
  await postJson(`${server.url}/api/playlist/uncouple`, group);
  await Promise.all([shown.close(), page.close()]);
});

test('a team gets graphics and no clips, and a row knows when its file is replaced or gone', async () => {
  const page = await browser.newPage();
  // Runs before the page's own scripts, so the controller finds the fake team from its first
  // moment.
  await page.addInitScript(FAKE_TEAM);
  await page.goto(`${server.url}/controller`);
  await page.getByRole('switch').press('Space');
  await page.getByRole('switch', { checked: true }).waitFor();
  const rows = page.locator('.run .row');
  await rows.nth(1).click();
  await pressKey(page, 'F1');
  await page.locator('.run .row.air').waitFor();
  await page.getByRole('button', { name: 'Lower third', exact: true }).click();
  // The name is typed at the page, so the field must have the focus first or the letters land
  // elsewhere.
  await page.getByLabel('Name', { exact: true }).and(page.locator(':focus')).waitFor();
  await page.keyboard.type('Ada');
  await keepOnAir(page);
  await pressKey(page, 'F1');
  await page.waitForFunction('hosted.length > 0');
  await page.locator('.run .row.air', { hasText: 'Ada' }).waitFor();
  // The key is held until the graphic is told to leave, and released only then.
  await page.keyboard.down('F12');
  await page.waitForFunction(`hosted.at(-1).animation === 'animate-out'`);
  await page.keyboard.up('F12');
  // The set drops repeats, so only distinct pairs are left, in order. A clip's command without a
  // template would add a line of its own and fail.
  const told = (await page.evaluate('hosted')) as GraphicCommand[];
  // What stays on air is told again from time to time.
  assert.deepEqual(
    [...new Set(told.map(({ template, animation }) => `${template} ${animation}`))],
    ['RU3/RU3.html animate-in', 'RU3/RU3.html animate-out'],
  );

  // Plain text under a clip's name: the file is listed and can be added, but has no length to
  // read.
  writeFileSync(join(folder, 'noise.mp4'), 'no clip');
  await page.getByRole('tab', { name: 'Media' }).click();
  await page.getByRole('button', { name: 'noise.mp4', exact: true }).click();
  const exported = page.locator('.run .row', { hasText: 'noise.mp4' });
  await exported.getByText('can’t be read').waitFor();
  makeClip('noise.mp4', 'green', 60);
  await exported.getByText('1:00', { exact: true }).waitFor();
  // Starting at 0:10 leaves 50 of the 60 seconds. The file of 120 seconds that comes later gives
  // 1:50, so the start is kept and the end follows the new file.
  await page.getByLabel('From', { exact: true }).fill('0:10');
  await page.keyboard.press('Enter');
  await exported.getByText('0:50', { exact: true }).waitFor();
  makeClip('noise.mp4', 'green', 120);
  await exported.getByText('1:50', { exact: true }).waitFor();

  // Has to stay the last step, since the clips that the tests above play are in this folder.
  rmSync(join(folder, 'Regatta'), { recursive: true });
  await rows.nth(1).click();
  await rows.nth(1).getByText('File is gone').waitFor();
});
