/*
 * Checks the buffer, its adaptive target and the even pacing with times passed in as numbers, so
 * no test waits for a real clock. The first two tests call the buffer directly. The last one
 * chains thinning, buffer and presentation as the worker does, in steps of one millisecond, and
 * measures the gaps between the pictures shown.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { Presentation, Thinning } from './evenPace.ts';
import { normalizeBufferMode, VideoJitterBuffer } from './jitter-buffer.ts';

/** Shows pictures until none are held: a gap. */
function runDry(buffer: VideoJitterBuffer<number>, now: number): void {
  // Five pictures are enough to start at any target, since a buffer never asks for more than its
  // limit of five. The last pop finds the queue empty and counts exactly one gap.
  for (let frame = 0; frame < 5; frame += 1) buffer.push(frame, now);
  while (buffer.pop(now));
}

test('pictures are held until enough are there; the oldest make room', () => {
  const buffer = new VideoJitterBuffer<number>({ mode: ' Balanced ' }, 0);
  for (const frame of [1, 2]) buffer.push(frame, 0);
  assert.equal(buffer.pop(0), undefined);
  buffer.push(3, 10);
  assert.deepEqual(buffer.pop(20), { frame: 1, receivedAt: 0 });
  for (const frame of [4, 5, 6, 7]) buffer.push(frame, 30);
  assert.equal(buffer.droppedFrames, 1, 'no more than five are held');
  // The target is three: 100 ms at 30 pictures a second. Of 3, 4, 5, 6 and 7 the two oldest go,
  // which makes three dropped with the earlier one.
  assert.equal(buffer.pop(40)?.frame, 5, 'what is above the target is left out');
  const { videoQueueFrames, droppedVideoFrames, presentationLatencyMs } = buffer.stats(50);
  assert.deepEqual([videoQueueFrames, droppedVideoFrames, presentationLatencyMs], [2, 3, 20]);
  assert.deepEqual(['STABLE ', 'sofa', '', undefined].map(normalizeBufferMode), [
    'stable',
    'balanced',
    'balanced',
    'balanced',
  ]);
});

test('repeated gaps let it hold more, a calm time slowly less', () => {
  const buffer = new VideoJitterBuffer<number>({}, 0);
  // 7000 is more than 5 seconds after 1000, so the first pair doesn't count. 8000 follows 7000
  // closely and raises 100 to 125; that clears the list, so each further step takes two new gaps.
  const targets = [1000, 7000, 8000, 9000, 10_000, 11_000, 12_000, 13_000, 14_000, 15_000].map((at) => {
    runDry(buffer, at);
    return buffer.clock.targetMs;
  });
  assert.deepEqual(targets, [100, 100, 125, 125, 150, 150, 200, 200, 250, 250]);
  // The last gap was at 15000 and the last rise at 14000: 30 calm seconds are over at 45000, and
  // after that each step needs 10 more.
  const calm = [44_999, 45_000, 54_999, 55_000, 65_000].map((now) => buffer.clock.stable(now));
  assert.deepEqual(calm, [250, 225, 225, 200, 175]);

  const fixed = new VideoJitterBuffer<number>({ mode: 'low', adaptive: false }, 0);
  for (const at of [0, 1, 2, 3]) runDry(fixed, at);
  assert.deepEqual([fixed.clock.targetMs, fixed.underruns], [50, 4]);
});

test('whatever a source’s rate, its pictures come evenly', () => {
  const sources = [
    { told: 25, given: 25, shown: 25 },
    { told: 29.97, given: 29.97, shown: 29.97 },
    { told: 30.5, given: 30.5, shown: 30.5 },
    { told: 50, given: 50.02, shown: 25 },
    { told: 59.94, given: 59.9, shown: 29.97 },
    { told: 50, given: 25, shown: 25 },
    { told: 30, given: 27, shown: 27 },
  ];
  for (const { told, given, shown } of sources) {
    const gaps = gapsOf(told, given);
    const mean = gaps.reduce((sum, gap) => sum + gap, 0) / gaps.length;
    const name = `${given} pictures a second, told as ${told}`;
    assert.ok(Math.abs(mean - 1000 / shown) < 0.3, `${name}: one every ${mean} ms`);
    const [shortest, longest] = [Math.min(...gaps) / mean, Math.max(...gaps) / mean];
    assert.ok(shortest > 0.85 && longest < 1.25, `${name}: gaps of ${shortest} to ${longest} of the mean`);
  }
});

/** Two minutes of a source whose pictures arrive up to 12 ms late, and a page that takes 15 ms to acknowledge each. */
function gapsOf(told: number, given: number): number[] {
  const thinning = new Thinning(30);
  const buffer = new VideoJitterBuffer<number>({ frameRate: thinning.rateOf(told) }, 0);
  const presentation = new Presentation(buffer);
  const shownAt: number[] = [];
  let arrived = 0;
  for (let now = 0; now < 120_000; now += 1) {
    if (now >= (arrived * 1000) / given + 6 + 6 * Math.sin(arrived * 1.7)) {
      // Counting before the push makes 1 the first picture; a 0 would look like none to the check
      // of next below.
      arrived += 1;
      if (thinning.takes(told, now)) buffer.push(arrived, now);
    }
    const isFree = now >= (shownAt.at(-1) ?? 0) + 15;
    if (isFree && presentation.next(now)) shownAt.push(now);
  }
  return shownAt
    .slice(1)
    .map((at, index) => at - shownAt[index]!)
    .slice(50);
}
