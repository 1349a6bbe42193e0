import { execFileSync, fork } from 'node:child_process';
import { on } from 'node:events';
import { linkSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { postJson, registerAccount } from '../tests/support/accounts.ts';
import { launchBrowser } from '../tests/support/launchBrowser.ts';
import type { SeenFrame } from '../tests/support/ndiReceiver.ts';
import { freePort, startDesktop } from '../tests/support/wholeDesktop.ts';
import { percentile, type Row } from './report.ts';
import type { Browsed } from './support/mediaBrowser.ts';
import { siegeRows, startBesieged } from './support/siege.ts';

const FILES = 10_000;
const FILES_IN_FOLDER = 100;
const TURNS = 10;
const TARGET_MS = 1000;

export const name = `Two outputs at 50 pictures a second while ${FILES} clips are listed, synced and pictured; an MP4 from its command to its first picture`;

export async function run(): Promise<Row[]> {
  const folder = mkdtempSync(join(tmpdir(), 'torva-bench-'));
  const clip = join(folder, 'Harbour.mp4');
  makeClip(clip);
  const rows = [...(await whileBrowsing(clip)), ...(await untilSeen(folder, clip))];
  rmSync(folder, { recursive: true, force: true });
  return rows;
}

function makeClip(path: string): void {
  const picture = ['-f', 'lavfi', '-i', 'testsrc2=size=1920x1080:rate=25'];
  const sound = ['-f', 'lavfi', '-i', 'sine=frequency=440:sample_rate=48000'];
  const codecs = ['-c:v', 'libx264', '-preset', 'veryfast', '-pix_fmt', 'yuv420p', '-c:a', 'aac'];
  execFileSync('ffmpeg', ['-loglevel', 'error', ...picture, ...sound, '-t', '10', ...codecs, path]);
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
      done[step] += files;
    }),
  );
  await desktop.stop();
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
    const folder = join(archive, `Reel ${Math.floor(file / FILES_IN_FOLDER)}`);
    if (file % FILES_IN_FOLDER === 0) mkdirSync(folder, { recursive: true });
    linkSync(clip, join(folder, `Clip ${file}.mp4`));
  }
  return archive;
}

async function addFolder(sources: string, url: string, headers = {}): Promise<number> {
  const answer = await postJson(sources, { name: 'Clips', url, sourceType: 'local_folder' }, headers);
  if (!answer.ok) throw new Error(`The folder was not added: ${await answer.text()}`);
  return ((await answer.json()) as { connection: { id: number } }).connection.id;
}

async function untilSeen(folder: string, clip: string): Promise<Row[]> {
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
  const home = mkdtempSync(join(tmpdir(), 'torva-bench-'));
  const registry = { TORVA_NDI_LOOPBACK_DIR: join(home, 'ndi') };
  const desktop = startDesktop(home, { ...registry, PORT: await freePort() });
  await desktop.says(/Native output streams started/);
  const [, port] = await desktop.says(/Server: http:\/\/localhost:(\d+)/);
  const url = `http://127.0.0.1:${port}`;
  const connectionId = await addFolder(`${url}/api/tricaster-connections`, folder);
  const receiver = fork(join(import.meta.dirname, '../tests/support/ndiReceiver.ts'), {
    env: { ...process.env, ...registry },
  });
  const log = readFileSync(join(home, '.torva/desktop-main.log'), 'utf8');
  receiver.send([/"render1":"([^"]+)"/.exec(log)![1]]);
  const frames = on(receiver, 'message') as AsyncIterableIterator<[SeenFrame]>;
  const pictureIs = async (isThere: boolean) => {
    for (;;) {
      const [{ type, pixel }] = (await frames.next()).value;
      if (type === 'video' && (pixel !== null) === isThere) return;
    }
  };
  const tell = async (ndiVideo: object) => {
    const answer = await postJson(`${url}/api/update`, {
      itemId: '7',
      template: '__tricaster__',
      renderTarget: 1,
      ndiVideo: { itemId: '7', ...ndiVideo },
    });
    if (!answer.ok) throw new Error(`The clip did not come on air: ${await answer.text()}`);
  };

  const times: number[] = [];
  for (let turn = 0; turn < TURNS; turn += 1) {
    await pictureIs(false);
    const begun = performance.now();
    await Promise.all([tell({ action: 'play', connectionId, path: clip, mediaType: 'video' }), pictureIs(true)]);
    times.push(performance.now() - begun);
    await tell({ action: 'stop' });
  }
  receiver.kill();
  await desktop.stop();
  rmSync(home, { recursive: true, force: true });
  return times;
}
