/*
 * Orders films straight from a RecorderService and checks them picture by picture or byte by byte.
 * The graphics are copied into a test server's folder, the recorder reaches that server by its
 * port, and the films land in a temporary folder that the tests share. Bars that grow with time
 * act as clocks: barsOf reads their lengths back from the alpha channel, so a picture tells which
 * moment it shows. The later tests use disturb and kill to cancel an export or end its processes
 * at a chosen phase, then look at the error and at what is left on disk.
 */
import assert from 'node:assert/strict';
import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, get } from 'node:http';
import { availableParallelism, tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { after, before, test } from 'node:test';
import { promisify } from 'node:util';
import { portOf } from '../../app/src/listening.ts';
import type { ExportProgress } from '../../app/src/services/export/exportTypes.ts';
import { RecorderService } from '../../app/src/services/export/RecorderService.ts';
import { memoryFolder } from '../../app/src/utils/files/memoryFolder.ts';
import { startTestServer, type TestServer } from '../support/startTestServer.ts';

const SCRIPTED = '@ograf/UserTemplates/team_1/scripted/manifest.ograf.json';
/**
 * A quarter of 1920 × 1080 each way, so one pixel of the film stands for four of the graphic. The
 * factors in barsOf rest on this.
 */
const [WIDTH, HEIGHT] = [480, 270];
/**
 * At 5 pictures a second each lasts 200 ms, and the hold of 1000 ms takes five of them.
 */
const small = { account: 1, width: WIDTH, height: HEIGHT, captureScale: 1, fps: 5, duration: 1000 };
const run = promisify(execFile);

let server: TestServer;
let folder: string;
let temporary: string;
let recorder: RecorderService;
before(async () => {
  server = await startTestServer({ desktop: true });
  const installed = join(server.folder, '.torva/UserTemplates/team_1/scripted');
  cpSync(join(import.meta.dirname, 'scripted'), installed, { recursive: true });
  folder = mkdtempSync(join(tmpdir(), 'films-'));
  temporary = mkdtempSync(join(tmpdir(), 'films-'));
  // tmpdir() reads this variable at each call, so from here on temporary files go to a folder of
  // this run alone. The last check for leftover frames can therefore expect none at all.
  process.env.TMPDIR = temporary;
  recorder = new RecorderService({ paths: { exports: folder } }, () => Number(new URL(server.url).port));
});
after(async () => {
  await server?.stop();
  for (const path of [folder, temporary]) rmSync(path, { recursive: true, force: true });
});

/** How long each bar of the scripted graphic is in each picture, in milliseconds of growth. */
async function barsOf(film: string): Promise<number[][]> {
  // alphaextract turns opacity into grey, and raw grey video has one byte for each pixel and no
  // headers. A picture is thus exactly 480 × 270 = 129,600 bytes.
  const args = ['-v', 'error', '-i', film, '-vf', 'alphaextract', '-f', 'rawvideo', '-pix_fmt', 'gray', 'pipe:1'];
  // Node's default limit of 1 MiB would hold only eight pictures; 64 MiB has room for more than
  // five hundred.
  const { stdout } = await run('ffmpeg', args, { encoding: 'buffer', maxBuffer: 64 * 1024 * 1024 });
  const size = WIDTH * HEIGHT;
  // The five lines lie 50 apart, which is 200 pixels in the graphic, so each crosses another bar.
  return Array.from({ length: stdout.length / size }, (_, picture) =>
    [12, 62, 112, 162, 212].map((line) => {
      const row = stdout.subarray(picture * size + line * WIDTH).subarray(0, WIDTH);
      // The sum divided by 255 is the bar's length in film pixels, with soft edges counted in
      // part. Times 4 gives pixels of the graphic, and 10 ms go to each. A bar of 25 film pixels
      // is 100 in the graphic and reads as 1000.
      return Math.round((row.reduce((sum, alpha) => sum + alpha, 0) / 255) * 4) * 10;
    }),
  );
}

/**
 * Steps of 200 ms, one for each picture at 5 a second, without the end itself: 0 to 3200 gives
 * sixteen moments, the last being 3000.
 */
const moments = (from: number, to: number) => Array.from({ length: (to - from) / 200 }, (_, i) => from + i * 200);

test('whatever moves a graphic, its film shows each moment as it is on the output', async () => {
  const film = await recorder.record({ ...small, template: SCRIPTED });
  const empty = [0, 0, 0, 0, 0];
  // Holds a bar at 0 before its start and at its full length after its end. At 1600 ms the fourth
  // bar, begun at 400, stands at 1000, while the fifth, begun at 1400, has reached 200.
  const within = (time: number, longest: number) => Math.min(longest, Math.max(0, time));
  // in for the second that its first move takes, and another; a second of hold; the first picture on the way out
  const seen = moments(0, 3200).map((time) => [time, time, time, within(time - 400, 1000), within(time - 1400, 3000)]);
  const pictures = await barsOf(film);
  // Five empty pictures make up the opening second, and the sixteen moments follow, which is why
  // the way out starts at index 21.
  assert.deepEqual(pictures.slice(0, 21), [...Array(5).fill(empty), ...seen]);
  const [halfGone, ...gone] = pictures.slice(21);
  assert.ok(halfGone![0]! > 1500 && halfGone![0]! < 1700, 'it has its way out, though it answered at once');
  assert.deepEqual(gone, Array(11).fill(empty));
});

test('a film is as long as what it shows, also where no picture lasts whole milliseconds', async () => {
  const fps = 30;
  const pictures = await barsOf(await recorder.record({ ...small, template: SCRIPTED, fps }));
  // Picture 30 is the first after the empty second. If each picture were rounded to 33 ms, the bar
  // would read 2970 instead of 3000 ninety pictures later, so this catches a drift.
  const seconds = [1, 2, 3, 4].map((second) => pictures[second * fps]![0]);
  assert.deepEqual(seconds, [0, 1000, 2000, 3000]);
  // an empty second before and after, two on its way in, one that it stands, and its way out with its last picture
  assert.equal(pictures.length, 5 * fps + 1.4 * fps + 1);
});

test('a picture of another server is in the film too', async () => {
  const graphic = join(server.folder, '.torva/UserTemplates/team_1/foreign');
  cpSync(join(import.meta.dirname, 'scripted'), graphic, { recursive: true });
  writeFileSync(join(graphic, 'red.svg'), '<svg xmlns="http://www.w3.org/2000/svg" style="background: red"/>');
  const picture = `${server.url}/UserTemplates/team_1/foreign/red.svg`; // the exporter calls this server localhost
  const module = `export default class extends HTMLElement {
    async load() { this.innerHTML = '<img src="${picture}" style="width: 1920px; height: 1080px">' }
    async playAction() {} async stopAction() {} async updateAction() {} async dispose() {}
  }`;
  writeFileSync(join(graphic, 'graphic.mjs'), module);
  // The copy has its own folder, and changing that one word in the path selects its manifest.
  const template = SCRIPTED.replace('scripted', 'foreign');
  const pictures = await barsOf(await recorder.record({ ...small, template, fps: 2, duration: 0 }));
  // A line that is opaque across the whole picture reads as 480 × 40 = 19,200 by the scale of
  // barsOf.
  const [empty, full] = [0, WIDTH * 40].map((width) => Array(5).fill(width));
  // At 2 pictures a second the empty seconds at both ends are two pictures each, and the image has
  // to fill the three seconds between them from the first picture on.
  assert.deepEqual(pictures, [empty, empty, full, full, full, full, full, full, empty, empty]);
});

test('a clip, a moving image and a drawing in a graphic go by the time of the film', async () => {
  const graphic = join(server.folder, '.torva/UserTemplates/team_1/moving');
  cpSync(join(import.meta.dirname, 'scripted'), graphic, { recursive: true });
  // The parts are stacked in strips of 200 pixels, 50 lines of the film each, so barsOf meets the
  // clip, the GIF, the inline drawing, the SVG file and the background in this order. The bars all
  // grow by 160 pixels of the graphic in a second.
  const module = `export default class extends HTMLElement {
    async load() {
      this.innerHTML = \`<style>:is(video, img, svg) { display: block; width: 1920px; height: 200px; object-fit: fill }</style>
        <video muted src="/UserTemplates/team_1/moving/bar.webm"></video><img src="/UserTemplates/team_1/moving/bar.gif">
        <svg viewBox="0 0 ${WIDTH} 16" preserveAspectRatio="none">
          <rect height="16"><animate attributeName="width" to="160" dur="4s"/></rect></svg>
        <img src="/UserTemplates/team_1/moving/bar.svg">
        <div style="height: 200px; background: url(/UserTemplates/team_1/moving/restless.svg)"></div>\`;
    }
    async playAction() { this.querySelector('video').play() }
    async stopAction() {} async updateAction() {} async dispose() {}
  }`;
  writeFileSync(join(graphic, 'graphic.mjs'), module);
  const draw = (file: string, move: string) =>
    writeFileSync(
      join(graphic, file),
      `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${WIDTH} 16" preserveAspectRatio="none">
        <rect width="9" height="16"><animate ${move}/></rect></svg>`,
    );
  // no script of an image ever runs
  draw('bar.svg', 'attributeName="width" from="0" to="160" dur="4s" onbegin="this.remove()"');
  // This one only has to keep moving: its 99 repeats outlast the film, and its length isn't
  // measured below.
  draw('restless.svg', 'attributeName="x" to="9" dur="1s" repeatCount="99"');
  // a bar that grows by a twelfth of the picture in a second
  const bar = `color=red:s=${WIDTH}x16:r=10:d=4,format=yuva420p,geq=lum=80:cb=90:cr=240:a='255*lt(X,T*40)'`;
  // libvpx can't encode transparency together with alternate reference frames, so these are off. A
  // key picture at least every five keeps jumps within the clip short.
  const clip = ['-c:v', 'libvpx', '-auto-alt-ref', '0', '-b:v', '2M', '-deadline', 'realtime', '-g', '5'];
  // A GIF needs a palette. The stream is split because one half is used up in making the palette
  // that the other is drawn with.
  const image = ['-vf', 'split[a][b];[a]palettegen[colours];[b][colours]paletteuse'];
  const encode = (codec: string[], file: string) =>
    run('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', bar, ...codec, join(graphic, file)]);
  await Promise.all([encode(clip, 'bar.webm'), encode(image, 'bar.gif')]);
  const order = { ...small, template: SCRIPTED.replace('scripted', 'moving'), captureScale: 4 };
  const pictures = await barsOf(await recorder.record(order));
  // Skips the empty second and takes the ten pictures after it, so picture i shows the time i ×
  // 200 ms.
  for (const [i, lengths] of pictures.slice(5, 15).entries()) {
    // A second adds 160 pixels, which barsOf reads as 1600, hence the division by 1.6 to get
    // milliseconds.
    const times = lengths.slice(0, 4).map((length) => length / 1.6);
    // The clip and the GIF change every 100 ms and may lag by that much; 10 ms more allow for
    // rounding at the edge of the bar.
    for (const time of times) assert.ok(Math.abs(time - i * 200) <= 110, `${times} in picture ${i}`);
  }
});

test('a busy computer makes the same film, byte for byte', async () => {
  const order = { ...small, template: 'Ticker/Ticker.html', duration: 400, fields: { f0: 'One\nTwo' } };
  // A loop that keeps a core busy but ends by itself after a minute, should it not be killed.
  const work = 'for (const end = Date.now() + 60_000; Date.now() < end; );';
  const idle = await recorder.record(order);
  // One worker for each core that Node may use, so the export has to share them all.
  const busy = Array.from({ length: availableParallelism() }, () =>
    spawn(process.execPath, ['-e', work], { stdio: 'ignore' }),
  );
  try {
    const film = await recorder.record(order);
    // The same order must give a second file; otherwise the next line would compare a film with
    // itself.
    assert.notEqual(film, idle);
    assert.ok(readFileSync(film).equals(readFileSync(idle)));
  } finally {
    // Workers left running would slow down the tests that follow, so they end even when the
    // comparison fails.
    for (const worker of busy) worker.kill();
  }
});

/** Not done before a busy machine has heard how far it is. */
const long = { ...small, fps: 50, duration: 60_000 };

/** Exports a film and does something to it when it has come so far. */
function disturb(
  phase: ExportProgress['phase'],
  disturbance: (cancel: AbortController) => void,
  film = long,
): Promise<string> {
  const cancel = new AbortController();
  let isDone = false;
  const onProgress = (progress: ExportProgress) => {
    // Progress is reported many times, but the disturbance happens once. In the rendering phase it
    // waits for frame 8, so that drawing is well under way and not just announced.
    if (isDone || progress.phase !== phase || (phase === 'rendering' && progress.frame < 8)) return;
    isDone = true;
    disturbance(cancel);
  };
  // The promise is handed back unawaited, so the caller decides whether the film should succeed or
  // be refused.
  return recorder.record({ ...film, template: SCRIPTED, signal: cancel.signal, onProgress });
}

/** Ends the first process of which this is true, or does something else to it. */
function kill(isMeant: (command: string, parent: number) => boolean, signal: NodeJS.Signals = 'SIGKILL'): void {
  // Linux lists each process in /proc as a folder named by its number; the other names there are
  // no processes.
  for (const pid of readdirSync('/proc').filter((name) => /^\d+$/.test(name))) {
    try {
      const command = readFileSync(`/proc/${pid}/cmdline`, 'utf8');
      // The line reads like "71 (node) S 40 …". A program's name may itself hold spaces and
      // brackets, so the split takes what follows the last closing one: first the state, then the
      // parent, here 40.
      const parent = Number(readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ').at(-1)!.split(' ')[1]);
      if (isMeant(command, parent)) return void process.kill(Number(pid), signal);
    } catch {} // it has just ended
  }
}

test('what the network loses of the page is fetched again', async (t) => {
  const lost: string[] = [];
  const road = createServer(({ url }, response) => {
    // Only the first script is lost, and only once. When it is asked for again, the list is no
    // longer empty and the request goes through to the real server.
    if (lost.length === 0 && url!.endsWith('.js')) {
      lost.push(url!);
      return void response.writeHead(503).end();
    }
    get(new URL(url!, server.url), (answer) => {
      response.writeHead(answer.statusCode!, answer.headers);
      answer.pipe(response);
    });
  }).listen(0);
  t.after(() => road.close());
  await once(road, 'listening');
  // This recorder gets the port of the road instead of the server's, so the exporter's page loads
  // through it.
  await new RecorderService({ paths: { exports: folder } }, () => portOf(road)).record({
    ...small,
    template: SCRIPTED,
  });
  // Without this the test would also pass if no script had come by and nothing had been lost.
  assert.equal(lost.length, 1);
});

function isOfBrowser(command: string): boolean {
  // The folder of the browser's profile carries the server's port, which tells these browsers from
  // those of other runs. The dot after it keeps port 4000 from matching 40001.
  return command.includes(`--user-data-dir=${join(memoryFolder(), `torva-export-${new URL(server.url).port}.`)}`);
}

test('a film is the same when the browser loses its graphics process on the way', async () => {
  const isGraphics = (command: string) => isOfBrowser(command) && command.includes('--type=gpu-process');
  const whole = await recorder.record({ ...small, template: SCRIPTED });
  // Uses the short film, since this one has to be finished and compared, not broken off.
  const disturbed = await disturb('rendering', () => kill(isGraphics), small);
  assert.ok(readFileSync(disturbed).equals(readFileSync(whole)));
});

/**
 * assert.rejects tests the pattern against the error as text, name included, so this demands an
 * AbortError with exactly this message.
 */
const CANCELLED = /^AbortError: Export cancelled$/;

/** An ffmpeg that never comes to its end, for exports that begin until this one is over. */
async function withEndlessFfmpeg(work: () => Promise<unknown>): Promise<void> {
  const { PATH } = process.env;
  writeFileSync(join(temporary, 'ffmpeg'), '#!/bin/sh\nexec sleep 600\n', { mode: 0o755 });
  // The folder comes first in the PATH, so its script is found before the real ffmpeg. Processes
  // started from here inherit the change.
  process.env.PATH = temporary + delimiter + PATH;
  await work();
  process.env.PATH = PATH;
}

test('an export that is cancelled, broken off or impossible says so and leaves nothing', async () => {
  const before = readdirSync(folder);
  const cancel = (by: AbortController) => by.abort();
  // Runs alone and is awaited before the others are ordered, because they would otherwise meet the
  // endless ffmpeg too. The encoding phase can't be over before the cancel arrives.
  await withEndlessFfmpeg(() => assert.rejects(disturb('encoding', cancel, small), CANCELLED));
  // Arguments in /proc are separated by zero bytes. The pattern leaves out a shell that starts the
  // browser and the browser's helper processes, which carry --type=, so the main process is hit.
  const isBrowser = (command: string) => isOfBrowser(command) && !/^sh\0|--type=/.test(command);
  const isExporter = (command: string, parent: number) => parent === process.pid && command.includes('export-process');
  // The orders are placed while this array is built, and each is paired with the message it must
  // fail with. In the third the exporter is frozen first, so cancelling has to work without its
  // help. In the last, /dev/null is no folder, so nothing can be created beneath it.
  const ends: [Promise<string>, RegExp][] = [
    [disturb('preparing', cancel), CANCELLED],
    [disturb('rendering', cancel), CANCELLED],
    [disturb('rendering', (by) => [kill(isExporter, 'SIGSTOP'), cancel(by)]), CANCELLED],
    [recorder.record({ ...small, template: SCRIPTED, signal: AbortSignal.timeout(1) }), CANCELLED],
    [disturb('rendering', () => kill(isBrowser)), /browser ended before the film was drawn/],
    [disturb('rendering', () => kill(isExporter)), /process that makes the film ended/],
    [recorder.record({ ...small, template: 'Nothing/there.html' }), /offers no graphic/],
    [recorder.record({ ...small, template: SCRIPTED, outputDir: '/dev/null/films' }), /can't be saved/],
  ];
  await Promise.all(ends.map(([film, reason]) => assert.rejects(film, reason)));
  // Films of earlier tests remain, so the folder must be as it was, without half a film or an
  // empty file added.
  assert.deepEqual(readdirSync(folder), before);
  const frames = readdirSync(tmpdir()).filter((name) => name.startsWith('torva-frames-'));
  assert.deepEqual(frames, []);
});

test('on the hosted service a film ends after an hour, and says why', async (t) => {
  // The clock is replaced before the order is placed, so a limit set with setTimeout in this
  // process obeys the test. Timers in other processes keep real time.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  // As soon as drawing is reported, an hour passes at once, and the limit strikes while the film
  // is unfinished.
  const onProgress = ({ phase }: ExportProgress) => phase === 'rendering' && t.mock.timers.tick(60 * 60_000);
  const film = recorder.record({ ...small, template: SCRIPTED, onProgress });
  await assert.rejects(film, /not ready within an hour: its graphic takes too long/);
  // A film that ran out of time must also give up its place, or it would go on counting as under
  // way.
  assert.equal(recorder.underWay, 0, 'the next one begins');
});
