import assert from 'node:assert/strict';
import { buffer } from 'node:stream/consumers';
import { test } from 'node:test';
import { runFfmpeg } from '../utils/runFfmpeg.ts';

const tone = (seconds: number, name = 'sine') => [
  ...['-hide_banner', '-nostdin', '-f', 'lavfi', '-i', `${name}=duration=${seconds}`, '-f', 's16le', 'pipe:1'],
];

function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

test('all that ffmpeg makes and says arrives, however slowly it is read', async () => {
  const run = runFfmpeg(tone(60), { purpose: 'a test' });
  run.output.pause();
  const ended = run.ended;
  const [bytes, end] = await Promise.all([buffer(run.output), ended]);
  assert.equal(bytes.length, 60 * 44_100 * 2);
  assert.deepEqual([end.code, end.stopped], [0, false]);

  const wrong = runFfmpeg(tone(1, 'ნიშანი'), { purpose: 'a test' });
  const { code, words } = await wrong.ended;
  assert.notEqual(code, 0);
  assert.match(words, /ნიშანი/);
});

test('it ends when it is stopped, when its time is over, and when its reader leaves', async () => {
  const endless = () => runFfmpeg(tone(1e6), { purpose: 'a test' });
  const atOnce = endless();
  atOnce.stop();
  const stopped = endless();
  stopped.output.once('data', stopped.stop);
  const late = runFfmpeg(tone(1e6), { purpose: 'a test', deadlineMs: 500 });
  const left = endless();
  left.output.once('data', () => left.output.destroy());
  for (const run of [atOnce, stopped, late, left]) {
    assert.equal((await run.ended).stopped, true);
    assert.ok(!run.pid || !isAlive(run.pid));
  }
});
