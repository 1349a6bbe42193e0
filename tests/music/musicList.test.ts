/*
 * Drives the music player page in a real browser and checks what it shows, stores and commands. In
 * place of the desktop, a script in the page records the player's commands in told and reports
 * what two outputs play, so a test sets that state with hear() and then reads the player's next
 * step. Tests on this computer's speakers answer the stream requests themselves. Server and
 * browser are shared, but each test has its own storage, which begins with three tracks of 60
 * seconds, both outputs and a crossfade of 1 second.
 */
import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { WINDOW_HELD } from '../../app/shared/desktop.ts';
import type { NdiMusicCommand, NdiMusicTrack, SoundEnd } from '../../app/shared/music.ts';
import { connectPage, postJson } from '../support/accounts.ts';
import { launchBrowser } from '../support/launchBrowser.ts';
import { steadySound } from '../support/speakingBrowser.ts';
import { startDesk } from '../support/startDesk.ts';

// As the desktop's windows, its pages may play before anybody has touched them.
const browser = await launchBrowser('--autoplay-policy=no-user-gesture-required');
const { server, operator } = await startDesk();
after(async () => {
  await browser.close();
  await server.stop();
});

/** Runs in the player before its own scripts: a list, and outputs on which a test decides what is heard. */
const OUTPUTS = `{
  const tracks = ['Tide', 'Regatta', 'Lamp'].map((name) =>
    ({ key: name, connectionId: 1, path: name + '.wav', mediaId: '', name, from: 'Disk', seconds: 60 }));
  localStorage['torva-music'] ??= JSON.stringify({ tracks, chosen: 'Tide', places: [1, 2], crossfade: 1 });
  window.told = [];
  window.broken = '';
  const outputs = {};
  window.hear = (...all) => {
    for (const [at, { end, before, ...track }] of all.entries()) {
      const { sourceId } = track;
      const music = before ? [{ sourceId: before, position: 6, isHeard: true, left: null }] : [];
      outputs['render' + (at + 1)] = end ? { music, musicEnds: { [sourceId]: end } } : { music: [track], musicEnds: {} };
    }
    listener?.({ outputs });
  };
  let listener;
  window.torvaDesktop = new Proxy({}, { get: (_, name) => async (given) => {
    if (name === 'onNdiStatus') listener = given;
    if (name === 'controlNdiMusic') {
      told.push(given);
      const { sourceId, path } = given;
      const track = path === broken ? { sourceId, end: 'noSound' } : { sourceId, position: 0, left: null };
      if (path) hear(track, track);
    }
    return { outputs };
  } });
}`;

/**
 * In the page, a command with a path puts its track on both outputs at position 0, not yet heard,
 * or ends it as noSound when the path equals broken. The test then says through hear() what is
 * really heard.
 */
async function openPlayer() {
  const page = await browser.newPage({ viewport: { width: 1366, height: 768 } });
  // Has to be set before goto, and runs again at every reload: told, broken and the outputs start
  // empty, while the stored list stays, because it is only written when there is none.
  await page.addInitScript(OUTPUTS);
  await page.goto(`${server.url}/music-player.html`);
  /** The newest command that plays something. */
  const lastPlay = async () => {
    // Commands with other actions are passed over. The result is taken to exist, so something must
    // have been played before this or hear() is called.
    const told = await page.evaluate<NdiMusicCommand[]>('told');
    return told.findLast(({ action }) => action === 'play' || action === 'crossfade')!;
  };
  /** How each output has that track. */
  const hear = async (...outputs: (Partial<NdiMusicTrack> | { end: SoundEnd })[]) => {
    // The first argument is for render1, the second for render2, and an empty object means heard
    // at second 5. The id is that of the newest play command, so after a change of track the same
    // call speaks of the new one.
    const { sourceId } = await lastPlay();
    const track = { sourceId, position: 5, isHeard: true, left: null };
    await page.evaluate(
      (told) => Reflect.get(globalThis, 'hear')(...told),
      outputs.map((how) => ({ ...track, ...how })),
    );
  };
  const row = (name: string, says: RegExp) => page.locator('.tracks .row', { hasText: name }).filter({ hasText: says });
  return { page, lastPlay, hear, row };
}

test('a track that a clip fades out on one output plays on at the other, and so does the next one', async () => {
  const { page, lastPlay, hear, row } = await openPlayer();
  await page.keyboard.press('F1');
  await hear({}, {});
  await row('Tide', /ON AIR/).waitFor();
  assert.deepEqual((await lastPlay()).routes, ['render1', 'render2']);
  await hear({ isLeaving: true }, {});
  await page.locator('.tally', { hasText: /^2\s*ON AIR/ }).waitFor();
  // Tide lasts 60 seconds and the crossfade 1, so at 58.5 the next track is nearly due. Output 1
  // lost its music to the clip, so Regatta may go to render2 alone.
  await hear({ end: 'takenOut' }, { position: 58.5 });
  await page.waitForFunction(`told.at(-1).name === 'Regatta'`);
  assert.deepEqual((await lastPlay()).routes, ['render2']);
  await hear({ end: 'takenOut' }, {});
  await page.getByText(/0:(0[5-9]|[1-4]\d) of 1:00/).waitFor();
  await hear({ end: 'takenOut' }, { end: 'takenOut' });
  await page.getByText('Quiet').first().waitFor();
  assert.equal((await lastPlay()).name, 'Regatta', 'what was taken out brings nothing new');
  await page.close();
});

test('a track without a sound makes room for the next, and so does one that was passed over before it had any', async () => {
  const { page, lastPlay, hear, row } = await openPlayer();
  await page.evaluate(`broken = 'Tide.wav'`);
  await page.keyboard.press('F1');
  await row('Tide', /No sound/).waitFor();
  const regatta = await lastPlay();
  await page.keyboard.press('F3');
  await page.waitForFunction(`told.at(-1).name === 'Lamp'`);
  const lamp = await lastPlay();
  assert.deepEqual([regatta.name, lamp.action], ['Regatta', 'crossfade']);
  // Looks at the command before the last: it gives Regatta an empty list of routes, so that it is
  // left on no output when Lamp begins.
  const before = (await page.evaluate<NdiMusicCommand[]>('told')).at(-2)!;
  assert.deepEqual([before.action, before.sourceId, before.routes], ['crossfade', regatta.sourceId, []]);
  await hear({}, {});
  await row('Lamp', /ON AIR/).waitFor();
  await page.close();
});

test('what is heard plays on when the last track of the list has no sound, and that one says so', async () => {
  const { page, hear, row } = await openPlayer();
  await page.keyboard.press('F1');
  await hear({}, {});
  await row('Tide', /ON AIR/).waitFor();
  // From here each report keeps Tide in the music of both outputs, and a newer track that fails
  // appears beside it only as an ended one.
  await page.evaluate(`{
    const [{ sourceId }] = told;
    window.broken = 'Lamp.wav';
    const { hear } = window;
    // the outputs keep the older one until the newer is heard
    window.hear = (...all) => hear(...all.map((track) => ({ ...track, before: sourceId })));
  }`);
  await row('Lamp', /./).click();
  await page.keyboard.press('F3');
  await row('Lamp', /No sound/).waitFor();
  await row('Tide', /ON AIR/).waitFor();
  assert.deepEqual(await page.evaluate(`told.filter(({ action }) => action === 'stop')`), []);
  await page.close();
});

test('a track whose file was replaced by a longer one has the new length once it plays', async () => {
  const { page, row } = await openPlayer();
  await page.route('**/duration', (route) => route.fulfill({ json: { success: true, duration: 90, clip: null } }));
  await row('Tide', /1:00/).waitFor();
  await page.keyboard.press('F1');
  await page.getByText(/of 1:30/).waitFor();
  await page.close();
});

test('a track that ends on one output first is followed by the next on both', async () => {
  const { page, lastPlay, hear, row } = await openPlayer();
  await page.keyboard.press('F1');
  await hear({}, {});
  await row('Tide', /ON AIR/).waitFor();
  // One output has ended while the other still plays. The next track may not be sent to the free
  // output alone, so the routes below must name both.
  await hear({ end: 'played' }, {});
  await hear({ end: 'played' }, { end: 'played' });
  await row('Regatta', /ON AIR/).waitFor();
  const { name, routes } = await lastPlay();
  assert.deepEqual([name, routes], ['Regatta', ['render1', 'render2']]);
  await page.close();
});

test('a track that breaks off makes room for the next, and keeps its length', async () => {
  const { page, hear, row } = await openPlayer();
  await page.keyboard.press('F1');
  await hear({}, {});
  await row('Tide', /ON AIR/).waitFor();
  // Position 5 with 1 second left would make a track of 6 seconds; the row must nevertheless keep
  // 1:00 and add that it broke off.
  await hear({ breaksOff: true, left: 1 }, { breaksOff: true, left: 1 });
  await page.waitForFunction(`told.at(-1).name === 'Regatta'`);
  await row('Tide', /1:00.*Broke off/s).waitFor();
  await page.close();
});

test('the list waits when a clip has its music fade out before that was heard', async () => {
  const { page, lastPlay, hear, row } = await openPlayer();
  await page.keyboard.press('F1');
  await row('Tide', /ON AIR/).waitFor();
  // The end comes before any report of isHeard. It must not be taken for noSound, which would mark
  // the track and bring on Regatta.
  await hear({ end: 'takenOut' }, { end: 'takenOut' });
  await page.getByText('Quiet').first().waitFor();
  assert.equal((await lastPlay()).name, 'Tide');
  assert.equal(await row('Tide', /No sound/).count(), 0);
  await page.close();
});

test('a track is found in the folder that its file was put into, and in a source that was added anew', async () => {
  const disk = join(server.folder, 'Disk');
  mkdirSync(disk);
  writeFileSync(join(disk, 'Anthem.wav'), 'x');
  const sources = `${server.url}/api/tricaster-connections`;
  const source = { name: 'Disk', url: disk, sourceType: 'local_folder' };
  const added = await postJson(sources, source, operator.headers);
  const { connection } = (await added.json()) as { connection: { id: number } };
  // Both pages need one context, since the second must find the list that the first one stored;
  // openPlayer() would start each with fresh storage.
  const context = await browser.newContext();
  const open = async () => {
    const page = await context.newPage();
    await page.addInitScript(OUTPUTS);
    await page.goto(`${server.url}/music-player.html`);
    return page;
  };
  const listed = (path: string) =>
    `JSON.parse(localStorage['torva-music']).tracks.some((track) => track.entry && track.path.endsWith('${path}'))`;
  const page = await open();
  const anthem = page.locator('.sounds').getByRole('button', { name: 'Anthem' });
  await anthem.click();
  await page.waitForFunction(listed('Disk/Anthem.wav'));
  await anthem.dragTo(page.locator('.tracks .row').first());
  await page.waitForFunction(`JSON.parse(localStorage['torva-music']).tracks[0].name.startsWith('Anthem')`);
  await page.close();
  // The file moves while no player is open, so the next one has to get from its stored track to
  // the new path when it loads.
  await fetch(`${sources}/${connection.id}/media-library`, {
    method: 'PATCH',
    headers: { ...operator.headers, 'Content-Type': 'application/json' },
    body: JSON.stringify({ path: join(disk, 'Anthem.wav'), folder: 'Songs' }),
  });
  const again = await open();
  await again.waitForFunction(listed('Songs/Anthem.wav'));

  await fetch(`${sources}/${connection.id}`, { method: 'DELETE', headers: operator.headers });
  await postJson(sources, source, operator.headers);
  // The focus is the page's cue to look at its sources again. Name and folder are the same as
  // before, so only a higher id shows that the track was tied to the new source.
  await again.evaluate(`dispatchEvent(new Event('focus'))`);
  const isFromNewSource = `JSON.parse(localStorage['torva-music']).tracks.at(-1).connectionId > ${connection.id}`;
  await again.waitForFunction(isFromNewSource);
  await context.close();
});

test('a player that is left while it plays asks first, and one that is loaded again goes on', async () => {
  const { page, hear, row } = await openPlayer();
  await page.keyboard.press('F1');
  await hear({}, {});
  await row('Tide', /ON AIR/).waitFor();
  const asked = page.waitForEvent('dialog');
  await page.keyboard.press('F5'); // loads nothing on some computers
  await page.getByText('Music player').click(); // the browser asks only who has used the page
  // The timer lets evaluate return before the page is left; otherwise the open question could hold
  // up the call that comes before dismissing it.
  await page.evaluate(`setTimeout(() => { location.href = 'about:blank'; })`);
  await (await asked).dismiss();
  await page.evaluate(`dispatchEvent(new Event('${WINDOW_HELD}'))`);
  await page.getByText('Without this window the music ends').waitFor();

  page.on('dialog', () => assert.fail('nothing is lost'));
  // The page sees F5 go down before it is left, which marks a reload. The music goes on after
  // that, so it must not ask, and a dialog fails the test.
  await page.keyboard.down('F5');
  await page.reload();
  await page.close();
});

test('music on this computer’s speakers goes on after a reload, and nothing begins half an hour later', async () => {
  const { page } = await openPlayer();
  await page.route('**/stream*', (route) => route.fulfill({ body: steadySound(60), contentType: 'audio/wav' }));
  for (const name of ['This computer', '1', '2']) await page.getByRole('button', { name, exact: true }).first().click();
  await page.keyboard.press('F1');
  const isOn = page.getByText('This computer only');
  await isOn.waitFor();
  await page.getByText(/0:(0[1-9]|[1-5]\d) of/).waitFor();
  await page.reload();
  await isOn.waitFor();
  await page.getByText(/0:(0[2-9]|[1-5]\d) of/).waitFor();
  assert.equal(await page.locator('.tracks').getByText('No sound').count(), 0);
  // 1800_000 milliseconds are half an hour. The script runs before the player's own at the reload,
  // so the player finds that it was last open that long ago and must stay quiet.
  await page.addInitScript(`localStorage.setItem('torva-music-open-at', Date.now() - 1800_000)`);
  await page.reload();
  await page.getByText('Quiet').first().waitFor();
  await page.close();
});

test('a fade under way goes on when the player is loaded again', async () => {
  const { page, hear, lastPlay } = await openPlayer();
  await page.keyboard.press('F1');
  await hear({}, {});
  await page.getByLabel('Crossfade').fill('30');
  await page.getByLabel('Crossfade').press('Enter');
  await page.keyboard.press('F2');
  await page.waitForFunction('told.at(-1).gain < 0.95');
  const track = JSON.stringify({ sourceId: (await lastPlay()).sourceId, position: 6, isHeard: true, left: null });
  // Fills the outputs before the player's own scripts run, so the loaded page finds its track
  // still playing. No listener is set yet, and hear() passes over that.
  await page.addInitScript(`hear(${track}, ${track})`);
  await page.reload();
  await page.waitForFunction(`told.some(({ action }) => action === 'controls')`);
  // The reload emptied told, so this is the first command of the new page. A player that began
  // again at full level would show a gain of 1 here.
  const [{ gain }] = (await page.evaluate<NdiMusicCommand[]>('told')) as [NdiMusicCommand];
  assert.ok(gain! < 0.95, `${gain}`);
  await page.close();
});

/** Listens to what the page sends to this computer's speakers. */
const EAR = `{
  const { connect } = AudioNode.prototype;
  AudioNode.prototype.connect = function (to, ...more) {
    if (to instanceof AudioDestinationNode) connect.call(this, window.ear ??= new AnalyserNode(this.context));
    return connect.call(this, to, ...more);
  };
  window.loudness = () => {
    const samples = new Float32Array(ear.fftSize);
    ear.getFloatTimeDomainData(samples);
    return Math.max(...samples.map(Math.abs));
  };
  window.loudestWithin = async (seconds) => {
    let loudest = 0;
    for (const end = ear.context.currentTime + seconds; ear.context.currentTime < end; ) {
      await new Promise(requestAnimationFrame);
      loudest = Math.max(loudest, loudness());
    }
    return loudest;
  };
}`;

test('on the speakers, what was nearly faded out stays quiet until the next track sounds', async () => {
  const { page } = await openPlayer();
  // Works by replacing connect(), so it has to be there before the player builds its sound; hence
  // the reload. What goes to the speakers also goes to an analyser, and ear exists only after the
  // first such connection.
  await page.addInitScript(EAR);
  await page.reload();
  const sound = { body: steadySound(60), contentType: 'audio/wav' };
  const isNext = (address: string) => address.includes('Regatta');
  // For Regatta the handler neither fulfils nor continues, so its request stays open and the track
  // never sounds.
  await page.route('**/stream*', (route) => !isNext(route.request().url()) && route.fulfill(sound));
  for (const name of ['This computer', '1', '2']) await page.getByRole('button', { name, exact: true }).first().click();
  await page.keyboard.press('F1');
  await page.waitForFunction('window.ear && loudness() > 0.4');
  await page.keyboard.press('F2');
  await page.waitForFunction('loudness() < 0.2');
  await Promise.all([page.waitForRequest((request) => isNext(request.url())), page.keyboard.press('F3')]);
  // Watches half a second of audio time for the loudest sample. Getting ready for the next track
  // may not lift what is left of Tide.
  const loudest = await page.evaluate<number>('loudestWithin(0.5)');
  assert.ok(loudest < 0.2, `${loudest}`);
  await page.close();
});

test('on the speakers, Pause ends a long crossfade too', async () => {
  const { page, row } = await openPlayer();
  await page.addInitScript(EAR);
  await page.reload();
  const loud = steadySound(60);
  // The first 44 bytes are the WAV header and stay; the samples after it become 0. With a silent
  // Regatta, what is measured comes from Tide. Buffer.from() copies, so loud is unchanged.
  const silent = Buffer.from(loud).fill(0, 44);
  await page.route('**/stream*', (route) => {
    const body = route.request().url().includes('Regatta') ? silent : loud;
    return route.fulfill({ body, contentType: 'audio/wav' });
  });
  for (const name of ['This computer', '1', '2']) await page.getByRole('button', { name, exact: true }).first().click();
  await page.getByLabel('Crossfade').fill('20');
  await page.getByLabel('Crossfade').press('Enter');
  await page.keyboard.press('F1');
  await row('Tide', /0:[0-5]\d/).waitFor();
  await page.keyboard.press('F3');
  await page.waitForFunction('loudness() < 0.48');
  await page.keyboard.press('F1');
  // Gives the pause half a second to take effect. A crossfade of 20 seconds that ran on would
  // still leave Tide audible, so exactly 0 shows that the outgoing track was ended too.
  await page.evaluate('loudestWithin(0.5)');
  assert.equal(await page.evaluate<number>('loudness()'), 0);
  await page.close();
});

test('the level catches a fader that is pulled near the middle, and lets the arrow keys pass', async () => {
  const { page } = await openPlayer();
  const fader = page.getByLabel('Level');
  const { x, y, width, height } = (await fader.boundingBox())!;
  await page.mouse.move(x + width / 2, y + height / 2);
  await page.mouse.down();
  await page.mouse.move(x + width / 4, y + height / 2);
  assert.ok(Number(await fader.inputValue()) < 0.8);
  // At 48 percent of the width the fader is just beside the middle and must read exactly 1,
  // whereas a quarter, tried above, is left alone. The arrow key afterwards has to get out of this
  // catch, to 0.99.
  await page.mouse.move(x + width * 0.48, y + height / 2);
  assert.equal(await fader.inputValue(), '1');
  await page.mouse.up();
  await fader.press('ArrowLeft');
  assert.equal(await fader.inputValue(), '0.99');
  await page.close();
});

test('keys alone order the list, go through a track, and choose in the list of another player', async (t) => {
  const { page, lastPlay, hear, row } = await openPlayer();
  const order = () => page.locator('.tracks .row b:first-child').allInnerTexts();
  await page.keyboard.press('F1');
  await hear({}, {});
  await row('Tide', /ON AIR/).waitFor();
  // While Tide plays, the choice has moved on to Regatta, so that is what this key moves to third
  // place.
  await page.keyboard.press('Alt+ArrowDown');
  await row('Regatta', /^3/).waitFor();
  assert.deepEqual(await order(), ['Tide', 'Lamp', 'Regatta']);
  // Regatta is last already, so the first key changes nothing; the two upward ones bring it to 2
  // and then 1. ArrowDown chooses Tide, which Delete leaves in place because it is on.
  for (const key of ['Alt+ArrowDown', 'Alt+ArrowUp', 'Alt+ArrowUp', 'ArrowDown', 'Delete'])
    await page.keyboard.press(key);
  await row('Regatta', /^1/).waitFor();
  await page.keyboard.press('ArrowUp');
  await page.keyboard.press('Delete');
  assert.deepEqual(await order(), ['Tide', 'Lamp'], 'what is on stays');

  await page.getByRole('slider', { name: 'Time in the track' }).press('ArrowRight');
  await page.waitForFunction('told.at(-1).position >= 10');
  assert.equal((await lastPlay()).name, 'Tide');

  const gallery = await connectPage(server.url, { token: operator.token });
  t.after(() => gallery.disconnect());
  const tracks = ['Low tide', 'Harbour lights', 'Fog'].map((name) => ({ name, from: '', seconds: 60, mediaId: '' }));
  gallery.emit('music:device-register', { deviceId: 'gallery', name: 'Gallery' });
  gallery.emit('music:device-state', { now: null, next: 0, gain: 1, tracks });
  await page.getByRole('button', { name: 'Gallery' }).press('Enter');
  await page.locator('.tracks .sel', { hasText: 'Low tide' }).waitFor();
  const commanded = new Promise((heard) => gallery.on('music:remote-command', heard));
  // The choice starts at index 0, as next says. Down, down and up lead to 1, 2 and 1, so F3 must
  // ask the other player for index 1, Harbour lights.
  for (const key of ['ArrowDown', 'ArrowDown', 'ArrowUp', 'F3']) await page.keyboard.press(key);
  assert.deepEqual(await commanded, { action: 'play-index', value: 1, controllerId: '' });
  await page.close();
});
