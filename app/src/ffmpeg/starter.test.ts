/*
 * Runs real ffmpeg processes through `runFfmpeg` and checks what comes back: the sound on
 * `output`, and the exit code, messages and stop flag in `ended`. The first three tests read,
 * damage, stop or abandon single runs. The last two look into `/proc` to find the process that
 * started ffmpeg, kill it, and count its open files, so they are skipped outside Linux. A run
 * settles through `ended`, and the tests await that before they look at process ids.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { readdirSync, readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { buffer } from 'node:stream/consumers';
import { after, test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { portOf } from '../listening.ts';
import { type FfmpegRun, runFfmpeg } from '../utils/runFfmpeg.ts';

/**
 * Raw 16-bit samples on standard output. The format and target are the last three arguments, which
 * the second test cuts off to put its own there.
 */
const tone = (seconds: number, name = 'sine') => [
  ...['-hide_banner', '-nostdin', '-f', 'lavfi', '-i', `${name}=duration=${seconds}`, '-f', 's16le', 'pipe:1'],
];

/** False when it is gone already. */
function signal(pid: number, name: 'SIGKILL' | 0): boolean {
  try {
    // Signal 0 delivers nothing and just asks whether the process exists; for one that is gone,
    // `kill` throws.
    return process.kill(pid, name);
  } catch {
    return false;
  }
}

const isAlive = (pid: number) => signal(pid, 0);

test('all that ffmpeg makes and says arrives, however slowly it is read', async () => {
  const run = runFfmpeg(tone(60), { purpose: 'a test' });
  run.output.pause();
  const ended = run.ended;
  const [bytes, end] = await Promise.all([buffer(run.output), ended]);
  // One channel at 44,100 samples a second, two bytes each: 60 seconds make 5,292,000 bytes, so a
  // lost tail would show.
  assert.equal(bytes.length, 60 * 44_100 * 2);
  assert.deepEqual([end.code, end.stopped], [0, false]);

  // No filter has this name, so ffmpeg fails and repeats it; the letters outside ASCII show that
  // its words arrive undamaged.
  const wrong = runFfmpeg(tone(1, 'ნიშანი'), { purpose: 'a test' });
  const { code, words } = await wrong.ended;
  assert.notEqual(code, 0);
  assert.match(words, /ნიშანი/);
});

test('what breaks off while it is read isn’t taken for its end, and a damaged file is', async () => {
  const making = [...tone(20).slice(0, -3), '-c:a', 'flac', '-f', 'ogg', 'pipe:1'];
  const song = await buffer(runFfmpeg(making, { purpose: 'a test' }).output);
  const half = song.length >> 1;
  // Zeroes 100,000 bytes from the middle on but keeps the length, so this answer still arrives
  // complete.
  const damaged = Buffer.from(song).fill(0, half, half + 100_000);
  const share = createServer(({ url }, response) => {
    if (url !== '/broken') return void response.end(url === '/damaged' ? damaged : song);
    // Promises the full length, then ends the socket after half of it, so the reader can tell a
    // break from an ordinary end.
    response.writeHead(200, { 'Content-Length': song.length });
    response.write(song.subarray(0, half), () => response.socket!.end());
  }).listen(0, '127.0.0.1');
  after(() => share.close().closeAllConnections());
  await once(share, 'listening');
  const read = async (name: string) => {
    const source = ['-loglevel', 'error', '-nostdin', '-i', `http://127.0.0.1:${portOf(share)}/${name}`];
    return (await runFfmpeg([...source, '-f', 'null', '-'], { purpose: 'a test' }).ended).code;
  };
  assert.deepEqual([await read('whole'), await read('damaged'), await read('broken')], [0, 0, 1]);
});

test('it ends when it is stopped, when its time is over, and when its reader leaves', async () => {
  const endless = () => runFfmpeg(tone(1e6), { purpose: 'a test' });
  const atOnce = endless();
  atOnce.stop();
  const stopped = endless();
  // `stop` is handed over without its object, so it must work without `this`.
  stopped.output.once('data', stopped.stop);
  const late = runFfmpeg(tone(1e6), { purpose: 'a test', deadlineMs: 500 });
  const left = endless();
  left.output.once('data', () => left.output.destroy());
  // Once this run has ended, what starts ffmpeg is already up, so the next order goes out within a
  // microtask instead of waiting for it.
  await stopped.ended;
  const unasked = endless();
  await null; // now it is being ordered
  unasked.stop();
  unasked.output.destroy();
  for (const run of [atOnce, stopped, late, left, unasked]) {
    assert.equal((await run.ended).stopped, true);
    // A run that was stopped early may have no pid at all, which counts as gone.
    assert.ok(!run.pid || !isAlive(run.pid));
  }
});

const parentOf = (pid: number) => Number(/^PPid:\s+(\d+)/m.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))![1]);

const isStarted = { skip: process.platform !== 'linux' && 'only Linux needs it' };

test('when the process that starts it is gone, that is told, and the next run has another one', isStarted, async () => {
  const lost = runFfmpeg(tone(1e6), { purpose: 'a test' });
  // Listens before the kill, since a `close` that came earlier would be missed and the wait below
  // would hang.
  const closed = new Promise((resolve) => lost.output.once('close', resolve));
  await new Promise((resolve) => lost.output.once('data', resolve));
  process.kill(parentOf(lost.pid!), 'SIGKILL');
  assert.match(String((await lost.ended).failure), /has ended/);
  await closed;
  // ffmpeg isn't the process that was killed, so it may live on a little after its run has been
  // reported as ended.
  while (isAlive(lost.pid!)) await setTimeout(20);
  const next = runFfmpeg(tone(1), { purpose: 'a test' });
  // Discards the sound; unread output would hold ffmpeg back, and `ended` might not come.
  next.output.resume();
  assert.equal((await next.ended).code, 0);
});

test('many runs that end in every way all tell their end, and leave nothing open', isStarted, async () => {
  const endless = () => runFfmpeg(tone(1e6, 'anullsrc'), { purpose: 'a test' });
  const steady = endless();
  await new Promise((resolve) => steady.output.once('data', resolve));
  const starter = parentOf(steady.pid!);
  const openFiles = () => readdirSync(`/proc/${starter}/fd`).length;
  // Taken while the steady run is open, so its own files belong to the baseline.
  const before = openFiles();
  const leave = ({ stop, output }: FfmpegRun) => {
    stop();
    output.destroy();
  };
  const ways: ((run: FfmpegRun) => unknown)[] = [
    leave,
    (run) => Promise.resolve().then(() => Promise.resolve().then(() => leave(run))), // while it is being ordered
    (run) => setImmediate(leave, run),
    (run) => run.output.once('data', run.stop),
    (run) => run.output.once('data', () => run.output.destroy()),
    (run) => run.output.on('data', () => run.pid && signal(run.pid, 'SIGKILL')),
  ];
  // Twenty rounds of the six ways give 120 runs that overlap.
  const runAll = () =>
    Array.from({ length: 20 }, () => ways).flatMap((each) =>
      each.map((end) => {
        const run = endless();
        end(run);
        return run.ended;
      }),
    );
  // Arguments with a null byte can't be passed to a process, so this run fails without starting
  // and has to tell that through `failure`.
  const refused = runFfmpeg(['-i', 'a\0b'], { purpose: 'a test' });
  assert.match(String((await refused.ended).failure), /null bytes/);
  await Promise.all(runAll());
  // Files may close slightly after the ends are told; one that stayed open would keep this loop
  // going.
  while (openFiles() > before) await setTimeout(20);
  assert.ok(isAlive(steady.pid!), 'the others are none of its business');

  // These runs are cut off at whatever stage they have reached; what counts is that each `ended`
  // still resolves.
  const ends = runAll();
  process.kill(starter, 'SIGKILL');
  await Promise.all(ends);
  assert.match(String((await steady.ended).failure), /has ended/);
});
