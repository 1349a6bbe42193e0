import { mkdtempSync, rmSync } from 'node:fs';
import { createServer, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { openParentChannel } from '../ndi/helperChannel.ts';
import { type FfmpegOrder, type FfmpegRun, spawnFfmpeg } from './spawnFfmpeg.ts';
import type { StarterReport } from './starter.ts';

// Starts ffmpeg for a process that is too large to start anything itself. Each connection brings one order as its first
// line, and takes what ffmpeg makes of it.

const parent = openParentChannel<never, StarterReport>(
  { uncaught: 'FFMPEG_STARTER_UNCAUGHT', rejection: 'FFMPEG_STARTER_REJECTION' },
  () => {},
);
const folder = mkdtempSync(join(tmpdir(), 'torva-ffmpeg-'));
const running = new Set<FfmpegRun>();
process.on('exit', () => {
  for (const run of running) run.stop();
  rmSync(folder, { recursive: true, force: true });
});

const path = join(folder, 'orders');
createServer({ allowHalfOpen: true }, takeOrder).listen(path, () => parent.post({ type: 'ready', path }));

function takeOrder(connection: Socket): void {
  let text = '';
  const leave = () => connection.destroy();
  connection.on('error', () => {}).setEncoding('utf8');
  connection.once('end', leave);
  connection.on('data', function read(piece) {
    text += piece;
    if (!text.endsWith('\n')) return;
    connection.off('data', read).off('end', leave);
    begin(JSON.parse(text), connection);
  });
}

function begin({ id, ...order }: FfmpegOrder & { id: number }, connection: Socket): void {
  let run: FfmpegRun;
  try {
    run = spawnFfmpeg(order, connection);
  } catch (error) {
    // words that no program can be given: the other runs are none the worse for it
    connection.destroy();
    const failure = error as Error;
    parent.post({ type: 'ended', id, end: { code: null, stopped: false, words: '', failure } });
    return;
  }
  running.add(run);
  parent.post({ type: 'started', id, pid: run.pid });
  // whoever ordered it says no more than that he wants no more
  connection.resume().once('end', run.stop).once('close', run.stop);
  void run.ended.then((end) => {
    running.delete(run);
    connection.destroySoon(); // its end is told even while ffmpeg itself can't be ended
    parent.post({ type: 'ended', id, end });
  });
}
