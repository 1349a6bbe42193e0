/*
 * Runs the video and the audio loop side by side on a clock that can leap forward, and checks that
 * the picture's timeline ends up less than a second ahead of the sound's. The second case leaps
 * again while the sound is still catching up.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { engineCore } from '../../../../tests/support/engineCore.ts';
import { clockNow } from '../clock.ts';
import { runAudioLoop } from '../sound/audioBus.ts';
import { runVideoLoop } from './videoLoop.ts';

test('the picture is not ahead of the sound after the computer stood still', async (t) => {
  // Bound before the mock takes its place, or the mock would call itself.
  const now = performance.now.bind(performance);
  let passed = 0;
  t.mock.method(performance, 'now', () => now() + passed);
  const standStill = (milliseconds: number) => {
    passed += milliseconds;
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 300); // so that both loops are due
  };
  const cases: Record<string, { first: number; whileSoundIsMadeUp?: number }> = {
    once: { first: 10_000 },
    'once more while the sound makes up for it': { first: 1500, whileSoundIsMadeUp: 10_000 },
  };
  for (const [times, { first, whileSoundIsMadeUp }] of Object.entries(cases)) {
    const { core } = engineCore();
    const output = core.outputs.render1;
    output.active = true;
    // The video loop waits until there is a picture; its content doesn't matter to `countPicture`.
    output.picture.replace(Buffer.alloc(0));
    output.sending.take({ type: 'connections', outputId: output.id, count: 1 });
    let pictures = 0;
    // Adding to minus infinity changes nothing, so the second leap can't be set off before
    // `blocks` is set to 0.
    let blocks = Number.NEGATIVE_INFINITY;
    const countPicture = async () => {
      pictures += 1;
      return true;
    };
    const countBlock = () => {
      blocks += 1;
      if (blocks === 2 && whileSoundIsMadeUp) queueMicrotask(() => standStill(whileSoundIsMadeUp));
      return true;
    };
    void runVideoLoop(core, output, countPicture);
    void runAudioLoop(core, output, countBlock);
    const sent = async (more: number) => {
      for (const before = pictures; pictures < before + more; ) await pause(20);
    };
    await sent(5);
    blocks = 0;
    standStill(first);
    await sent(5);
    // Both positions are in samples: 48,000 of them are one second.
    const ahead = Number(output.timeline.picture - output.timeline.soundAt(clockNow())) / 48_000;
    output.active = false;
    assert.ok(ahead < 1, `${ahead} s ahead after it stood still ${times}`);
  }
});
