import assert from 'node:assert/strict';
import { execFileSync, fork } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import type { Browser, Page } from 'playwright-core';
import { pressKey } from '../support/atController.ts';
import { makeClip } from '../support/clipOnAir.ts';
import { type RecordLibraryStandIn, startRecordLibrary } from '../support/devices/recordLibrary.ts';
import { launchBrowser } from '../support/launchBrowser.ts';
import type { SeenFrame } from '../support/ndiReceiver.ts';
import { freePort, startDesktop, type WholeDesktop } from '../support/wholeDesktop.ts';

// A record library from the operator's side, and from that of two receivers.
const home = mkdtempSync(join(tmpdir(), 'torva-home-'));
const registry = join(home, 'ndi');
let desktop: WholeDesktop | undefined;
let library: RecordLibraryStandIn | undefined;
let browser: Browser | undefined;
// A test that fails early leaves some of these unset, hence the question marks. The folder goes
// last, once the desktop that logs into it has stopped.
after(async () => {
  await browser?.close();
  await desktop?.stop();
  library?.close();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

test('somebody new adds a library, finds a clip by its poster, plays it on both outputs and takes the next one after it', async (t) => {
  mkdirSync(registry);
  // One plain colour, so that a single pixel tells which clip is on air, and no sound, so that the
  // first sound heard must belong to the other clip.
  const green = ['-f', 'lavfi', '-i', 'color=lime:size=640x360:rate=25:duration=30', '-c:v', 'libx264'];
  execFileSync('ffmpeg', ['-loglevel', 'error', ...green, '-pix_fmt', 'yuv420p', join(home, 'Meadow.mp4')]);
  makeClip(join(home, 'Harbour.mp4'));
  library = await startRecordLibrary();
  library.records.addAsset({ path: join(home, 'Meadow.mp4') });
  // From second 1 to second 4 of its file leaves three seconds, which the second row shows below
  // as 0:03.
  library.records.addAsset({ path: join(home, 'Harbour.mp4'), title: 'Harbour at last', start: 1, end: 4 });
  const PORT = await freePort();
  desktop = startDesktop(home, { PORT, TORVA_NDI_LOOPBACK_DIR: registry });
  await desktop.says(/Native output streams started/);
  browser = await launchBrowser();
  const page = await browser.newPage({ viewport: { width: 1366, height: 768 } });
  await page.goto(`http://127.0.0.1:${PORT}/controller`);
  await addLibrary(page, library);

  for (const name of ['Meadow', 'Harbour at last']) {
    const tile = page.getByRole('listitem').filter({ has: page.getByRole('button', { name, exact: true }) });
    await tile.locator('.pic').waitFor();
    await tile.getByRole('button', { name, exact: true }).click();
    await page.locator('.run .row').getByText(name).waitFor();
    // the next one goes where this one goes
    if (name === 'Meadow') await page.locator('.form').getByRole('button', { name: '2', exact: true }).click();
  }
  const rows = page.locator('.run .row');
  await rows.nth(1).getByText('0:03').waitFor();
  await rows.nth(0).click();

  const receivers = watchOutputs();
  t.after(receivers.close);
  await pressKey(page, 'F1');
  // Each wait goes on from where the last one ended, so the three together prove an order on both
  // outputs: green, then blue, then nothing.
  await receivers.until(({ pixel }) => isColour(pixel, 1));
  await pressKey(page, 'F3');
  await receivers.until(({ pixel }) => isColour(pixel, 0));
  const received = await receivers.until(({ pixel }) => pixel === null);
  for (const frames of received) {
    const pictures = frames.filter(({ type }) => type === 'video');
    const begun = pictures.findIndex(({ pixel }) => pixel);
    const ended = pictures.findLastIndex(({ pixel }) => pixel);
    assert.ok(
      pictures.slice(begun, ended).every(({ pixel }) => pixel),
      'an empty picture between two clips',
    );
    // Timecodes count in steps of 100 nanoseconds: 25,000,000 becomes 2500 ms.
    const timeOf = (frame: SeenFrame | undefined) => Number(BigInt(frame!.timecode) / 10_000n);
    const blue = timeOf(pictures.find(({ pixel }) => isColour(pixel, 0)));
    const sound = frames.find(({ onset = -1 }) => onset >= 0);
    // The onset is a place among samples, 48 to the millisecond: an onset of 960 adds 20 ms to the
    // time of its frame. Sound that comes before its picture gives a negative difference, which
    // passes.
    const heard = timeOf(sound) + sound!.onset! / 48;
    assert.ok(!pictures.some(({ pixel }) => isWhite(pixel)), 'it began where its file does, and not its clip');
    // Sound that counts from the beginning of the file is a second late; on a busy machine pictures may be, too.
    assert.ok(heard - blue < 700, `the sound came ${heard - blue} ms after its picture`);
  }
});

async function addLibrary(page: Page, { addresses: [main], username, password }: RecordLibraryStandIn): Promise<void> {
  await page.getByRole('tab', { name: 'Media' }).click();
  await page.getByRole('button', { name: 'Add one under Set up, Connections' }).last().click();
  await page.getByRole('button', { name: 'Connections', exact: true }).click();
  await page.getByRole('button', { name: 'Add a source' }).click();
  await page.getByRole('button', { name: /^Record \/ WebDAV Library/ }).click();
  const entries = { Name: 'Archive', User: username, Password: password, Address: main.url };
  for (const [label, text] of Object.entries(entries)) await page.getByLabel(label, { exact: true }).fill(text);
  await page.getByRole('button', { name: 'Review certificate' }).click();
  const shown = await page.locator('.print code').innerText();
  // The page groups the fingerprint with spaces and the library with colons, so both lose their
  // separators first: AB CD and AB:CD are each compared as ABCD.
  assert.equal(shown.replace(/\s/g, ''), main.fingerprint.replaceAll(':', ''));
  await page.getByRole('button', { name: 'Approve' }).click();
  await page.getByRole('button', { name: 'Add', exact: true }).click();
  // The count comes from the library itself, so the dialog is closed only after its clips were
  // read.
  await page.getByText('2 clips').waitFor();
  await page.getByRole('button', { name: 'Close' }).click();
}

/** Blue, green and red are 0, 1 and 2. */
const isColour = (pixel: SeenFrame['pixel'], colour: number) =>
  pixel?.slice(0, 3).every((value, place) => (place === colour ? value > 150 : value < 60)) ?? false;

const isWhite = (pixel: SeenFrame['pixel']) => pixel?.every((value) => value > 150) ?? false;

/** What receivers of both outputs get. */
function watchOutputs() {
  const receiver = fork(join(import.meta.dirname, '../support/ndiReceiver.ts'), {
    env: { ...process.env, TORVA_NDI_LOOPBACK_DIR: registry },
  });
  // The log is read once, when this is called. An output it doesn't name yet makes the match null,
  // and the call throws.
  const log = readFileSync(join(home, '.torva/desktop-main.log'), 'utf8');
  const names = ['render1', 'render2'].map((output) => new RegExp(`"${output}":"([^"]+)"`).exec(log)![1]!);
  // One list for each output, in the order of the names. A frame from a source that isn't among
  // them has no list, and its push throws.
  const frames = names.map((): SeenFrame[] => []);
  receiver.on('message', (frame: SeenFrame) => frames[names.indexOf(frame.source)]!.push(frame));
  receiver.send(names);
  /** Where the picture is that was waited for last. */
  const reached = names.map(() => 0);
  return {
    /** Waits until both get a picture like this after the one before. */
    async until(isWanted: (frame: SeenFrame) => boolean): Promise<SeenFrame[][]> {
      // The outputs are waited for in turn. Nothing is lost by that, as frames of the second go on
      // being collected while the first is awaited.
      for (const [output, each] of frames.entries()) {
        // The search includes the frame that ended the last wait, so that one frame may meet two
        // conditions in a row. Sound frames never count.
        const find = () =>
          each.findIndex((frame, place) => place >= reached[output]! && frame.type === 'video' && isWanted(frame));
        while (find() < 0) await setTimeout(20);
        reached[output] = find();
      }
      return frames;
    },
    close: () => void receiver.kill(),
  };
}
