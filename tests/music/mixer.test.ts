/*
 * Runs the whole desktop with a browser that feeds it microphones, and checks both what its
 * windows show and what a receiver hears. Each test calls start(), which launches the desktop on a
 * shared home folder and finds the controller window; other windows are opened by clicks and then
 * found by their address. Sound is followed from key presses in the mixer to a listener that is
 * given the same registry folder as the desktop.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, afterEach, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { connectPage } from '../support/accounts.ts';
import { listenToOutput } from '../support/listenToOutput.ts';
import { LEVEL, makeSpeakingBrowser, pageAt, windowsOf } from '../support/speakingBrowser.ts';
import { freePort, startDesktop, type WholeDesktop } from '../support/wholeDesktop.ts';

// Microphones, from the browser of the whole desktop to what a receiver hears.
const home = mkdtempSync(join(tmpdir(), 'torva-home-'));
const registry = join(home, 'ndi');
mkdirSync(registry);
/**
 * Holds only the newest desktop: start() overwrites it, so a test that starts twice has to stop
 * the first one itself.
 */
let desktop: WholeDesktop | undefined;
afterEach(() => desktop?.stop());
after(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }));

/** What the windows keep belongs to their address. */
const PORT = await freePort();

/**
 * Takes a fresh port for the windows at each start but keeps PORT, so that a second start finds
 * what the windows stored under the same address. The desktop's line about its streams is awaited
 * before a window is looked for.
 */
async function start() {
  const windows = await freePort();
  const env = { PORT, TORVA_NDI_LOOPBACK_DIR: registry, TORVA_BROWSER: makeSpeakingBrowser(home, windows) };
  desktop = startDesktop(home, env);
  await desktop.says(/Native output streams started/);
  const browser = await windowsOf(windows);
  const controller = await pageAt(browser, '/controller');
  return { browser, controller };
}

async function openMixer(controller: Page): Promise<void> {
  await controller.getByRole('button', { name: 'Set up' }).click();
  await controller.getByRole('button', { name: 'Outputs', exact: true }).click();
  await controller.getByRole('button', { name: 'Open the mixer' }).click();
}

test('a microphone is added, opened and mixed without a click, and is back by itself when the mixer dies', {
  skip: process.platform === 'win32',
}, async (t) => {
  const { browser, controller } = await start();
  await openMixer(controller);
  const mixer = await pageAt(browser, '/audio-mixer.html');
  await mixer.getByRole('button', { name: 'Add a microphone' }).first().click();
  const microphones = mixer.getByLabel('Microphones of this computer').getByRole('listitem');
  await microphones.first().getByRole('button', { name: 'Output 1' }).click();
  await microphones.last().getByRole('button', { name: 'Output 1' }).click();
  const strips = mixer.getByLabel('Output 1', { exact: true }).locator('.strip-of');
  await strips.nth(1).getByText('Muted').waitFor();
  await mixer.keyboard.press('Escape');

  const output = await listenToOutput(t, home, registry);
  await output.hears(0);
  await mixer.keyboard.press('F1');
  await output.hears(LEVEL);
  await strips.nth(0).getByRole('slider').press('PageDown');
  // The gain comes from the desktop itself, so the expected level needs no knowledge of how far
  // one PageDown goes: a gain of 0.9 would have to be heard as 0.9 times LEVEL.
  const quieter = await mixer.evaluate(
    `torvaDesktop.getNdiStatus().then(({ outputs }) => outputs.render1.microphone.inputs[0].gain)`,
  );
  await output.hears(LEVEL * Number(quieter));
  await strips.nth(0).getByRole('slider').dblclick();
  await mixer.keyboard.press('F9');
  await output.hears(0);
  await mixer.keyboard.press('F9');
  await mixer.keyboard.press('F2');
  // Two open microphones are added and turned down by the square root of one half: 2 times 0.7071
  // gives about 1.41 times LEVEL. Closing the second brings the first back to LEVEL.
  await output.hears(2 * LEVEL * Math.SQRT1_2);
  await mixer.keyboard.press('F2');
  await output.hears(LEVEL);
  assert.ok(output.steepest() < 0.01, `a jump of ${output.steepest()}`);

  const session = await mixer.context().newCDPSession(mixer);
  session.send('Page.crash').catch(() => {}); // nobody is left to answer
  // The silence has to be heard first; otherwise LEVEL could be met by the sound from before the
  // crash, and the return would be unproved.
  await output.hears(0);
  await output.hears(LEVEL);
  // the sound card begins in the middle of its sound
  assert.ok(output.steepest() < LEVEL / 10, `a jump of ${output.steepest()} when it is back`);
  await browser.close();
});

test('while somebody speaks on an output, nobody signs out, and the controller asks for all that ends with it', {
  skip: process.platform === 'win32',
}, async () => {
  const { browser, controller } = await start();
  const film = { template: 'RU3/RU3.html', duration: 200_000 };
  // The void keeps evaluate from waiting for the answer, so the recording goes on while the test
  // does. The body stands between single quotes in the page's script, so film may not contain one.
  await controller.evaluate(`void fetch('/api/record', { method: 'POST', body: '${JSON.stringify(film)}',
    headers: { 'Content-Type': 'application/json' } })`);
  await controller.getByRole('button', { name: 'Make one' }).click();
  const designer = await pageAt(browser, '/ograf-designer.html');
  await designer.locator('.frame').waitFor();
  await designer.keyboard.press('t');
  await designer.keyboard.press('Enter');
  await designer.getByText('Not saved yet').waitFor();

  await openMixer(controller);
  const microphone = JSON.stringify({ outputId: 'render1', inputId: 'desk', name: 'Desk', muted: false });
  await controller.evaluate(`torvaDesktop.configureNdiMicrophone(${microphone})`);
  await controller.getByRole('button', { name: 'This desktop' }).click();
  await controller.getByText('Take everything off air first').waitFor();
  assert.ok(await controller.getByRole('button', { name: 'Sign out' }).isDisabled());

  // Without a listener Playwright dismisses dialogs by itself; an empty one leaves the question
  // open.
  controller.on('dialog', () => {}); // the desktop answers it
  await controller.close({ runBeforeUnload: true });
  const others =
    'A film is being made. Closing this window ends that. Graphic designer: This graphic is not saved yet.';
  const outputs = 'A show is under way. Closing this window ends the outputs.';
  await controller.getByText(`${outputs} ${others}`, { exact: true }).waitFor();
  // Ending the microphone removes only the sentence about the outputs. The film and the unsaved
  // graphic remain, so the exact text shrinks to the rest.
  await controller.evaluate(`torvaDesktop.stopNdiMicrophone(${microphone})`);
  await controller.getByText(others, { exact: true }).waitFor();
  await controller.locator('button:enabled', { hasText: 'Sign out' }).waitFor();
  void designer.evaluate('for (;;);').catch(() => {}); // a window that hangs holds up nothing
  // Listening starts before the click, since the process may be gone before the click returns. The
  // result is exit code and signal: 0 and null mean that it ended by itself.
  const ended = once(desktop!.process, 'close');
  const close = controller.getByRole('button', { name: 'Close all the same' });
  close.click().catch(() => {}); // nobody may be left to answer
  assert.deepEqual(await ended, [0, null]);
});

test('a test tone is offered only where its picture covers nothing', {
  skip: process.platform === 'win32',
}, async (t) => {
  const { browser, controller } = await start();
  await openMixer(controller);
  const mixer = await pageAt(browser, '/audio-mixer.html');
  const output = await connectPage(new URL(controller.url()).origin);
  t.after(() => output.close());
  const shows = (...besides: string[]) =>
    output.emit('template:size', { itemId: 'picture', output: 2, isPainted: true, hasGraphics: false, besides });
  const tone = mixer.getByRole('button', { name: 'On output 2' });
  // the mixer hears of it once it is connected
  for (; await tone.isEnabled(); await pause(100)) shows('Clip');
  // Starts from a disabled button, which is what ended the loop before. With only the test picture
  // beside the graphic, the tone has to be offered again.
  for (; await tone.isDisabled(); await pause(100)) shows('Test picture');
  await browser.close();
});

test('frame rates, buffers and microphones are there again after a restart, and nobody is on air by that', {
  skip: process.platform === 'win32',
}, async () => {
  const { browser, controller } = await start();
  await openMixer(controller);
  const mixer = await pageAt(browser, '/audio-mixer.html');
  await mixer.getByRole('button', { name: 'Stable' }).click();
  await mixer.getByLabel('Output 2, fps').fill('50');
  await mixer.getByLabel('Output 2, fps').press('Enter');
  // Beyond the range on purpose: 9999 has to become 500, and that is the value that must survive
  // the restart.
  await mixer.getByLabel('Output 2, Sound').fill('9999');
  await mixer.getByLabel('Output 2, Sound').press('Enter');
  await mixer.locator('input[aria-label="Output 2, Sound"][value="500"]').waitFor();
  await mixer.getByRole('button', { name: 'Add a microphone' }).last().click();
  await mixer.getByRole('listitem').first().getByRole('button', { name: 'Output 2' }).click();
  const strip = (page: Page) => page.getByLabel('Output 2', { exact: true }).locator('.strip-of').first();
  await strip(mixer).getByText('Muted').waitFor();
  await strip(mixer).getByRole('button', { name: 'Open' }).click();
  await strip(mixer).getByRole('slider').press('PageDown');
  const level = await strip(mixer).getByRole('status').innerText();
  // A level still at 0.0 dB could not be told from an untouched strip after the restart.
  assert.notEqual(level, '0.0 dB');
  await browser.close();
  await desktop!.stop();

  const again = await start();
  const settings = () =>
    again.controller.evaluate<string>(`torvaDesktop.getNdiStatus().then(({ outputs }) =>
      [outputs.render1, outputs.render2].map((output) => [output.bufferMode, output.configuredFrameRate,
        output.videoBufferMs, output.configuredAudioBufferMs].join(' ')).join())`);
  // Each output gives its mode, frame rate, video buffer and sound buffer. Output 1 took over only
  // the mode and reads 25 150 150, while output 2 carries the 50 and the capped 500.
  while ((await settings()) !== 'stable 25 150 150,stable 50 150 500') await pause(100);
  await openMixer(again.controller);
  const microphone = strip(await pageAt(again.browser, '/audio-mixer.html'));
  // The microphone was open before the restart; it must come back muted, with its level kept.
  await microphone.getByText('Muted').waitFor();
  await microphone.getByText(level, { exact: true }).waitFor();
  await again.browser.close();
});
