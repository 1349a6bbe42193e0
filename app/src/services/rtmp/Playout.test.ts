/*
 * Plays an artificial source into Playout and checks what comes out tick by tick. Pictures and
 * sound carry their own source time as content, so a pair shows directly whether both belong to
 * the same moment.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { Playout, TICK_MS } from './Playout.ts';

/** A source at 25 pictures a second with sound in blocks of 200 ms; both carry the time they belong to. */
function play(playout: Playout, from: number, to: number, sound = true): void {
  for (let at = from; at < to; at += 40) {
    if (sound && at % 200 === 0) {
      // 1920 floats are 20 ms of stereo, so in the block at 200 the floats from index 1920 on hold
      // 220.
      const samples = new Float32Array(9600 * 2).map((_, index) => at + Math.floor(index / 1920) * TICK_MS);
      playout.addSound(at, Buffer.from(samples.buffer));
    }
    playout.addPicture({ at, durationMs: 40, data: Buffer.from([at / 40]) });
  }
}

const pairs = (playout: Playout, count: number) =>
  Array.from({ length: count }, () => {
    const pair = playout.next();
    return pair && { picture: pair.picture[0]! * 40, sound: pair.sound.readFloatLE(0) };
  });

test('every tick holds 20 ms of sound and the picture of the same moment', () => {
  const playout = new Playout();
  play(playout, 0, 200);
  // 200 ms bring 5 pictures and 10 blocks of sound, short of the 6 and 16 required; 400 ms bring
  // 10 and 20.
  assert.equal(playout.isFilled(), false, 'the next block of sound has to be there before the first one ends');
  play(playout, 200, 400);
  assert.equal(playout.isFilled(), true);
  for (const pair of pairs(playout, 20)) {
    assert.ok(pair && Math.abs(pair.sound - pair.picture) <= TICK_MS, JSON.stringify(pair));
  }
});

test('going live, picture and sound go on from the same recent moment, and only real gaps count as lost', () => {
  const playout = new Playout();
  play(playout, 0, 3000);
  playout.goLive();
  const [first, ...rest] = pairs(playout, 16);
  assert.ok(first && first.sound >= 2600 && Math.abs(first.sound - first.picture) <= TICK_MS, JSON.stringify(first));
  // Of the sound, the blocks from 1800 to 2980 are still queued. Going live keeps the last 16, so
  // the pairs run from 2680 to 2980.
  assert.equal(rest.at(-1)?.sound, 2980);
  assert.deepEqual([playout.counts.droppedFrames, playout.counts.droppedAudioBlocks], [0, 0]);
  const silent = pairs(playout, 5);
  assert.deepEqual(
    silent.map((pair) => pair?.sound),
    [0, 0, 0, 0, 0],
  );
  assert.equal(playout.counts.droppedAudioBlocks, 5);
  // The last picture is from 2960 and lasts 40 ms, so it counts as overdue from 3040 on.
  assert.ok(playout.counts.droppedFrames > 0);
});
