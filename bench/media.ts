/*
 * Measures work with clips in three parts that share one temporary folder: a desktop at rest and
 * while a child process browses an archive, an MP4 started repeatedly in a plain page and through
 * the desktop, and a graphic over clips. The parts are awaited in turn, so none is a load on
 * another, and the folder is removed after the last. In the second part both series run the same
 * number of turns, and each row compares them at the same percentile.
 */
import { fork } from 'node:child_process';
import { linkSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { registerAccount } from '../tests/support/accounts.ts';
import { launchBrowser } from '../tests/support/launchBrowser.ts';
import type { SeenFrame } from '../tests/support/ndiReceiver.ts';
import { percentile, type Row } from './report.ts';
import { addFolder, makeClip, openClipDesktop } from './support/clipDesktop.ts';
import { graphicOverClips } from './support/graphicOverClips.ts';
import type { Browsed } from './support/mediaBrowser.ts';
import { siegeRows, startBesieged } from './support/siege.ts';

const FILES = 10_000;
const FILES_IN_FOLDER = 100;
const TURNS = 10;
const TARGET_MS = 1000;

export const name = `Two outputs at 50 pictures a second while ${FILES} clips are listed, synced and pictured; an MP4 from its command to its first picture; a graphic over six clips`;

export async function run(): Promise<Row[]> {
  const folder = mkdtempSync(join(tmpdir(), 'torva-bench-'));
  const clip = join(folder, 'Harbour.mp4');
  makeClip(clip, 10);
  const rows = [
    ...(await whileBrowsing(clip)),
    ...(await untilSeen(folder, clip)),
    ...(await graphicOverClips(folder)),
  ];
  rmSync(folder, { recursive: true, force: true });
  return rows;
}

async function whileBrowsing(clip: string): Promise<Row[]> {
  const desktop = await startBesieged();
  const { headers } = await registerAccount(desktop.url, 'operator@example.com');
  const sources = `${desktop.url}/api/tricaster-connections`;
  const id = await addFolder(sources, fillArchive(join(desktop.home, 'Archive'), clip), headers);
  const quiet = await desktop.measure();
  const done: Record<Browsed['step'], number> = { listed: 0, synced: 0, pictured: 0 };
  const browser = join(import.meta.dirname, 'support/mediaBrowser.ts');
  const busy = await desktop.measure(() =>
    fork(browser, [sources, String(id), headers.Cookie]).on('message', ({ step, files }: Browsed) => {
      // A message tells how many files its step has handled, so the counters add up files, not
      // messages.
      done[step] += files;
    }),
  );
  await desktop.stop();
  // The listing and the sync each have to reach all files, while a single picture is enough for
  // the third step.
  const browsed: Row = {
    what: 'files browsed meanwhile',
    measured: `${done.listed} listed, ${done.synced} synced, ${done.pictured} pictured`,
    baseline: '0 (nobody there)',
    target: `each of the ${FILES} listed and synced`,
    reached: done.listed >= FILES && done.synced >= FILES && done.pictured > 0,
  };
  return [browsed, ...siegeRows(busy, quiet)];
}

/** One file under many names: for the system they are as many files. */
function fillArchive(archive: string, clip: string): string {
  for (let file = 0; file < FILES; file += 1) {
    // File 250 goes to `Reel 2`. The folder is made by the first of its hundred files, so 10,000
    // files make 100 folders.
    const folder = join(archive, `Reel ${Math.floor(file / FILES_IN_FOLDER)}`);
    if (file % FILES_IN_FOLDER === 0) mkdirSync(folder, { recursive: true });
    // A hard link takes no room for the content, but it works only if the archive and the clip lie
    // on the same file system.
    linkSync(clip, join(folder, `Clip ${file}.mp4`));
  }
  return archive;
}

async function untilSeen(folder: string, clip: string): Promise<Row[]> {
  // The browser of the plain page is closed again before the desktop opens, so the two series
  // don't disturb each other.
  const plain = await inPlainPage(folder, clip);
  const onOutput = await onReceiver(folder, clip);
  const row = (what: string, share: number): Row => {
    const measured = percentile(onOutput, share);
    return {
      what: `an MP4 from its command to a receiver, ${what}`,
      measured: `${measured.toFixed(0)} ms`,
      baseline: `${percentile(plain, share).toFixed(0)} ms (video element of a plain page)`,
      target: `under ${TARGET_MS} ms`,
      reached: measured < TARGET_MS,
    };
  };
  return [row(`median of ${TURNS}`, 0.5), row(`slowest of ${TURNS}`, 1)];
}

async function inPlainPage(folder: string, clip: string): Promise<number[]> {
  const path = join(folder, 'plain.html');
  writeFileSync(path, '<!doctype html><body></body>');
  const browser = await launchBrowser();
  const page = await browser.newPage({ viewport: { width: 1920, height: 1080 } });
  await page.goto(pathToFileURL(path).href);
  // The clock runs inside the page, so the way from this process to the browser isn't counted. The
  // callback is registered before `src` is set, to catch the first picture shown. The video is
  // muted because browsers may refuse to start one with sound by themselves.
  const show = `new Promise((shown) => {
    const begun = performance.now();
    const video = Object.assign(document.createElement('video'), { muted: true, autoplay: true });
    video.requestVideoFrameCallback(() => shown(performance.now() - begun));
    video.src = ${JSON.stringify(pathToFileURL(clip).href)};
    document.body.replaceChildren(video);
  })`;
  const times: number[] = [];
  for (let turn = 0; turn < TURNS; turn += 1) times.push(await page.evaluate<number>(show));
  await browser.close();
  return times;
}

/** The whole desktop, and another program that watches its first output. */
async function onReceiver(folder: string, clip: string): Promise<number[]> {
  const desktop = await openClipDesktop(folder);
  const frames = desktop.watch<SeenFrame>('tests/support/ndiReceiver.ts');
  // Reads on until a video frame has a pixel, or has none, as asked, and skips frames of other
  // types. It calls `next` by hand because leaving a `for await` loop would end the iterator,
  // which later calls still need.
  const pictureIs = async (isThere: boolean) => {
    for (;;) {
      const [{ type, pixel }] = (await frames.next()).value;
      if (type === 'video' && (pixel !== null) === isThere) return;
    }
  };
  const times: number[] = [];
  for (let turn = 0; turn < TURNS; turn += 1) {
    // The output has to be empty first, or the picture of the turn before would be taken for the
    // new one.
    await pictureIs(false);
    const begun = performance.now();
    // Watching begins along with the command, not after its answer. The time ends with whichever
    // comes later, the answer or the picture.
    await Promise.all([desktop.play('7', clip), pictureIs(true)]);
    times.push(performance.now() - begun);
    await desktop.stop('7');
  }
  await desktop.close();
  return times;
}
