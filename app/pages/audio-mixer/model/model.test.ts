/*
 * Tests the mixer's arithmetic: the fader's scale in both directions, and the conversion of sound
 * to 48 kHz, heard as one tone over many pieces.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { gainAt, heightOf, inDecibels, placeOf } from './scale.ts';
import { STUDIO_RATE, toStudioRate } from './studioRate.ts';

test('a fader goes from silence over 0 dB to the double, and back to where it was', () => {
  // 150 lies beyond the end of the way and is held at 100, so it gives +6 dB too.
  assert.deepEqual([0, 82, 66, 100, 150].map(gainAt).map(inDecibels), [
    '−∞ dB',
    '0.0 dB',
    '−6.0 dB',
    '+6.0 dB',
    '+6.0 dB',
  ]);
  assert.deepEqual([placeOf(0), placeOf(1), heightOf(1)], [0, 82, 100]);
  // Starts at 1, because place 0 is silence and has no decibels.
  for (let place = 1; place <= 100; place += 1) assert.ok(Math.abs(placeOf(gainAt(place)) - place) < 1e-9, `${place}`);
});

test('a tone of any sound card is the same tone at 48 kHz, without a seam between its pieces', () => {
  for (const rate of [16_000, 44_100, 48_000, 96_000]) {
    const convert = toStudioRate(rate, 2);
    const tone = (frame: number, of: number) => 0.5 * Math.sin((2 * Math.PI * 1000 * frame) / of);
    const heard: number[] = [];
    for (let piece = 0; piece < 50; piece += 1) {
      // A hundredth of a second, whole at every rate: 441 frames at 44.1 kHz. The right channel is
      // the left one negated, so mixed-up channels would show.
      const frames = rate / 100;
      const sound = new Float32Array(frames * 2).map(
        (_, at) => (at % 2 ? -1 : 1) * tone(piece * frames + (at >> 1), rate),
      );
      heard.push(...convert(sound));
    }
    assert.ok(Math.abs(heard.length / 2 - STUDIO_RATE / 2) < 100, `${heard.length} samples from ${rate} Hz`);
    // how much later it comes is the converter's own business
    const start = heard.findIndex((value, at) => at > 1000 && at % 2 === 0 && value >= 0 && heard[at - 2]! < 0);
    const [before, after] = [heard[start - 2]!, heard[start]!];
    // Finds where the tone crossed zero between two frames: from −0.03 to 0.01 that is a quarter
    // of a frame before `start`.
    const late = start / 2 - after / (after - before);
    for (let frame = start / 2; frame < heard.length / 2; frame += 1) {
      const expected = tone(frame - late, STUDIO_RATE);
      const off = Math.max(Math.abs(heard[frame * 2]! - expected), Math.abs(heard[frame * 2 + 1]! + expected));
      assert.ok(off < 0.002, `${rate} Hz is off by ${off} after ${frame} frames`);
    }
  }
});
