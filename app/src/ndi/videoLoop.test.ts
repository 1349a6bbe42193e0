/*
 * Runs the picture and sound loops of one output side by side, freezes the process for ten
 * seconds, and then measures how far the picture timeline is ahead of the sound position.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { engineCore } from '../../../tests/support/engineCore.ts';
import { runAudioLoop } from './audioBus.ts';
import { clockNow } from './clock.ts';
import { soundPositionAt } from './outputs.ts';
import { runVideoLoop } from './videoLoop.ts';

test('the picture is not ahead of the sound after the computer stood still', async (t) => {
  const { core } = engineCore();
  const output = core.outputs.render1;
  Object.assign(output, { active: true, latestFrameVersion: 1, lastReceiverAt: clockNow() });
  t.after(() => {
    output.active = false;
  });
  let pictures = 0;
  const countPicture = async () => {
    pictures += 1;
    return true;
  };
  void runVideoLoop(core, output, countPicture);
  void runAudioLoop(core, output, () => true);
  const sent = async (more: number) => {
    for (const before = pictures; pictures < before + more; ) await pause(20);
  };
  await sent(5);
  // Nobody wakes this wait, so it blocks the whole thread, timers included. An awaited pause would
  // let both loops carry on.
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 10_000);
  await sent(5);
  // The difference is in samples, so 48,000 of them make one second.
  const ahead = Number(output.ndiTimelineSamples - soundPositionAt(output, clockNow())) / 48_000;
  assert.ok(ahead < 1, `${ahead} s ahead`);
});
