/*
 * Runs a whole desktop with its browser windows, plays generated tracks of one constant level, and
 * measures what arrives at the receiving end of output 1. The tests click and press keys in the
 * player and controller windows and compare the measured sound with what the desktop reports about
 * itself. They share one desktop and run in order: the first opens the player and fills its list,
 * the next two play that list again, and the last one pairs the same player with one on another
 * server.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { Browser, Page } from 'playwright-core';
import { connectPage } from '../support/accounts.ts';
import { startMusicPlayer } from '../support/devices/musicPlayer.ts';
import { gate } from '../support/gate.ts';
import { launchBrowser } from '../support/launchBrowser.ts';
import { listenToOutput } from '../support/listenToOutput.ts';
import { makeSpeakingBrowser, pageAt, windowsOf } from '../support/speakingBrowser.ts';
import { startTestServer } from '../support/startTestServer.ts';
import { freePort, startDesktop, type WholeDesktop } from '../support/wholeDesktop.ts';

// Music, from the player's window of the whole desktop to what a receiver hears.
const home = mkdtempSync(join(tmpdir(), 'torva-home-'));
const registry = join(home, 'ndi');
const music = join(home, 'Music');
/** Of every track, all the time: whatever jumps or drops is our own doing. */
const LEVEL = 0.4;
/**
 * Short enough to end during the test, so that the third track has to come by itself; the long
 * ones last 300 seconds.
 */
const SECOND_SECONDS = 12;
/** Of a new player. */
const CROSSFADE = 3;

let desktop: WholeDesktop;
/**
 * The port at which the browser's windows can be reached, kept to connect once more after the
 * player has crashed.
 */
let windows: string;
let browser: Browser;
let controller: Page;

before(async () => {
  // Both folders must exist first, as ffmpeg writes the tracks straight into `music`.
  for (const folder of [registry, music]) mkdirSync(folder);
  makeTrack('first', 300);
  makeTrack('second', SECOND_SECONDS);
  makeTrack('third', 300);
  const PORT = await freePort();
  windows = await freePort();
  const env = { PORT, TORVA_NDI_LOOPBACK_DIR: registry, TORVA_BROWSER: makeSpeakingBrowser(home, windows) };
  desktop = startDesktop(home, env);
  // The windows are looked for only once the desktop has reported its output streams.
  await desktop.says(/Native output streams started/);
  browser = await windowsOf(windows);
  controller = await pageAt(browser, '/controller');
  // The page sends this itself, so the relative address leads to its own server. The path is
  // quoted once for the script and the whole body again as JSON.
  await controller.evaluate(`fetch('/api/tricaster-connections', {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ name: 'Disk', url: ${JSON.stringify(music)}, sourceType: 'local_folder' }),
  })`);
});
after(async () => {
  // The optional calls let this run through when `before` stopped halfway. The folder goes last,
  // after the desktop that works in it has ended.
  await browser?.close();
  await desktop?.stop();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

/**
 * Writes a stereo FLAC whose samples all have the value LEVEL. A gap shows as a lower value and a
 * click as a step, which real music would hide.
 */
function makeTrack(name: string, seconds: number): void {
  const sound = `aevalsrc=${LEVEL}|${LEVEL}:sample_rate=48000:duration=${seconds}`;
  execFileSync('ffmpeg', ['-loglevel', 'error', '-f', 'lavfi', '-i', sound, join(music, `${name}.flac`)]);
}

// A busy computer may decode too late, or begin the next track when the last one is nearly over. The desktop tells.
const holes = (window: Page) =>
  window.evaluate<number>('torvaDesktop.getNdiStatus().then(({ outputs }) => outputs.render1.audioUnderruns)');

/** How long the second track was still there for the third, once it is gone. */
const secondsTogether = (window: Page) =>
  window.evaluate<number>(`(async () => {
    for (let together = 0; ; await new Promise((done) => setTimeout(done, 50))) {
      const { music } = (await torvaDesktop.getNdiStatus()).outputs.render1;
      const [second, third] = ['second', 'third'].map((name) => music.find((track) => track.name === name));
      if (third && !second) return together;
      if (third?.isHeard) together = ${SECOND_SECONDS} - second.position + third.position;
    }
  })()`);

test('somebody new plays three tracks with crossfades; nothing clicks or drops, also when the player dies', {
  skip: process.platform === 'win32',
}, async (t) => {
  await controller.getByRole('tab', { name: 'Music' }).click();
  const noPlayer = controller.getByText('No music player is open');
  await noPlayer.waitFor();
  await controller.getByRole('button', { name: 'Open player' }).click();
  await noPlayer.waitFor({ state: 'hidden' });
  const player = await pageAt(browser, '/music-player.html');
  // The order of the clicks is the order of the list, and thus the order in which the tracks play.
  for (const name of ['first', 'second', 'third']) {
    await player.getByRole('button', { name: new RegExp(`^${name}`) }).click();
  }
  // Listening starts in silence, before Play, so the rise at the beginning is heard as well.
  const output = await listenToOutput(t, home, registry);
  await output.hears(0);
  await player.getByRole('button', { name: /Play/ }).click();
  await output.hears(LEVEL);
  const track = (name: string) => player.locator('.tracks .air', { hasText: name });
  await track('first').waitFor();
  await controller.getByLabel('Output 1').getByText('ON AIR').waitFor();

  // F3 goes on to the next track long before the 300 seconds of the first are over.
  await player.keyboard.press('F3');
  await track('second').waitFor();
  // the third comes by itself
  await track('third').waitFor();
  // Both positions advance alike during a crossfade, so the result holds still: with the second at
  // 11 s and the third at 2 s it is 12 - 11 + 2 = 3 seconds.
  const together = await secondsTogether(player);
  const told = await holes(player);
  // The level is judged only if the tracks overlapped for more than 2.4 of the 3 seconds and the
  // desktop counted no underrun. Then the output may not have dropped to 0.32 or below.
  const isInTime = together > CROSSFADE * 0.8 && told === 0;
  assert.ok(!isInTime || output.lowest() > LEVEL * 0.8, `down to ${output.lowest()}, ${together} s together`);
  await output.hears(LEVEL);
  // A connection apart from the windows, so that it survives the crash and can watch the list of
  // players.
  const hub = await connectPage(new URL(controller.url()).origin);
  const isBack = new Promise<void>((done) => {
    // The first lists may still hold the old player. Only a player that appears after an empty
    // list is the new one.
    let isGone = false;
    hub.on('music:devices', (players: unknown[]) => {
      if (isGone && players.length > 0) done();
      isGone ||= players.length === 0;
    });
  });
  const session = await player.context().newCDPSession(player);
  session.send('Page.crash').catch(() => {}); // nobody is left to answer
  await isBack;
  hub.disconnect();
  // whoever saw the page die holds it for dead
  browser = await windowsOf(windows);
  controller = await pageAt(browser, '/controller');
  const again = await pageAt(browser, '/music-player.html');
  // Nobody presses Play again: the new window has to show the third track on air by itself.
  await again.locator('.tracks .air', { hasText: 'third' }).waitFor();
  // A level of 0.32 or less is excused only if the count of underruns has grown since it was read
  // before the crash.
  assert.ok((await holes(again)) > told || output.lowest() > LEVEL * 0.8, `down to ${output.lowest()}`);

  await again.keyboard.press('F2');
  await output.hears(0);
  // The limit is 0.4 / 200 = 0.002, while a plain cut from the level to silence would be a jump of
  // 0.4. The music must therefore fade in and out.
  assert.ok(output.steepest() < LEVEL / 200, `a jump of ${output.steepest()}`);
  await again.getByText('Quiet').first().waitFor();
});

test('music that the mixer has muted is on air for no controller, wherever it is open', {
  skip: process.platform === 'win32',
}, async (t) => {
  // A browser of its own, so that the colleague's page is not one of the desktop's windows and has
  // to learn the state another way.
  const elsewhere = await launchBrowser();
  t.after(() => elsewhere.close());
  const colleague = await elsewhere.newPage();
  await colleague.goto(controller.url());
  const player = await pageAt(browser, '/music-player.html');
  // The test before ended with F2 and silence, so F1 starts the music again.
  await player.keyboard.press('F1');
  const says = (text: string) =>
    Promise.all([controller, colleague].map((page) => page.locator('.out1 .tally', { hasText: text }).waitFor()));
  // Muted at the desktop and not in the player, which gets no command to stop meanwhile. That is
  // why ON AIR returns without another key.
  const mute = (muted: boolean) =>
    controller.evaluate(`torvaDesktop.setNdiOutputAudioControls({ outputId: 'render1', muted: ${muted} })`);
  await says('ON AIR');
  await mute(true);
  await says('Muted');
  await mute(false);
  await says('ON AIR');
  await player.keyboard.press('F2');
  await says('Clear');
});

test('whoever clears the outputs takes the music out, and the list waits', {
  skip: process.platform === 'win32',
}, async () => {
  const player = await pageAt(browser, '/music-player.html');
  await player.keyboard.press('F1');
  await player.locator('.tracks .air').waitFor();
  // The controller has to count one output as live before the key goes down.
  await controller.getByText('Hold: 1 goes out').waitFor();
  // The key is held, not tapped, and released only once the output shows Clear.
  await controller.keyboard.down('F12');
  await controller.getByLabel('Output 1').getByText('Clear').waitFor();
  await controller.keyboard.up('F12');
  await player.locator('.out', { hasText: 'Quiet' }).waitFor();
  // F1 offers Play again, so the list can go on from here.
  await player.getByRole('button', { name: /^F1\s*Play/ }).waitFor();
});

test('the player of another computer is added by its address, asked, and controlled from here', {
  skip: process.platform === 'win32',
}, async (t) => {
  const far = await startTestServer({ desktop: true });
  // The far player answers the pairing with this promise. It stays open until `allow` is called,
  // which leaves time to see the waiting text.
  const { isOpen: isAllowed, open: allow } = gate();
  const there = await startMusicPlayer(far.url, () => isAllowed);
  t.after(async () => {
    there.close();
    await far.stop();
  });
  const player = await pageAt(browser, '/music-player.html');
  await player.getByLabel('Address of another player').fill(there.address);
  await player.getByRole('button', { name: 'Add', exact: true }).click();
  await player.getByRole('button', { name: /Pair/ }).click();
  await player.getByText('Waits until it is allowed there').waitFor();
  allow();
  await player.getByRole('button', { name: /Low tide/ }).click();
  await player.locator('.tracks .here', { hasText: 'Low tide' }).waitFor();
  // With the far player chosen, the same key moves that player on, from Low tide to Regatta.
  await player.keyboard.press('F3');
  await player.locator('.tracks .here', { hasText: 'Regatta' }).waitFor();
  await player.getByRole('button', { name: 'Send it the list of this computer' }).click();
  // `second` exists only in this desktop's folder, so its row among the far player's tracks shows
  // that the list was sent over.
  await player.locator('.tracks .row', { hasText: 'second' }).waitFor();
  await player.getByRole('button', { name: /^This computer/ }).click();
  // Back at this computer, F3 must offer its own next track again.
  await player.getByRole('button', { name: /^F3\s*Next/ }).waitFor();
});
