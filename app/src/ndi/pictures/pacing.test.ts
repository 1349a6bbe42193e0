import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { engineCore } from '../../../../tests/support/engineCore.ts';
import { clockNow } from '../clock.ts';
import { adaptFrameRate, captureFrameRate, sendFrameRate, updateOutputRates } from './pacing.ts';
import { samplesForNextFrame } from './videoLoop.ts';

// The clock stands still: else a busy computer lets time pass between one line and the next.
const now = performance.now();
mock.method(performance, 'now', () => now);

test('an output runs at its full rate only while somebody needs it', () => {
  const { core } = engineCore();
  const { render1, prompter } = core.outputs;
  const rates = () => [captureFrameRate(core, render1), sendFrameRate(core, render1)];
  assert.deepEqual(rates(), [10, 1]);
  assert.deepEqual([captureFrameRate(core, prompter), sendFrameRate(core, prompter)], [2, 1]);

  const unsubscribe = core.feeds.subscribeStream('render1', { video: () => {} });
  assert.deepEqual(rates(), [25, 25]);
  unsubscribe();
  render1.lastReceiverAt = clockNow() - 29_000;
  assert.deepEqual(rates(), [25, 25], 'a receiver that left counts for a while');
  render1.lastReceiverAt = clockNow() - 30_001;
  assert.deepEqual(rates(), [10, 1]);
  render1.microphones.set('a', { active: true } as never);
  assert.deepEqual(rates(), [25, 1], 'an open microphone keeps the page painting');
});

test('lasting overload halves the rate down to 10, calm brings it back in steps', () => {
  const { core, diagnostics } = engineCore({ programOutputFrameRate: 50 });
  const { render1 } = core.outputs;
  const seconds = (overloaded: boolean, count: number) => {
    for (let second = 0; second < count; second += 1) {
      adaptFrameRate(core, render1, { overloaded, reason: 'sender queue', allowRecovery: true });
    }
    return render1.adaptiveFrameRate;
  };
  assert.deepEqual([seconds(true, 2), seconds(false, 1), seconds(true, 2)], [50, 50, 50], 'a calm second starts over');
  assert.deepEqual([seconds(true, 1), seconds(true, 3), seconds(true, 3), seconds(true, 9)], [25, 12, 10, 10]);
  assert.equal(render1.adaptiveReason, 'sender queue');
  assert.deepEqual([seconds(false, 4), seconds(false, 1), seconds(false, 5)], [10, 25, 50]);
  assert.equal(render1.adaptiveReason, null);

  adaptFrameRate(core, render1, { overloaded: true, reason: 'audio sender queue delay', urgent: true });
  assert.equal(render1.adaptiveFrameRate, 25, 'delayed sound halves it at once');
  assert.equal(diagnostics.filter(({ code }) => code === 'NDI_ADAPTIVE_FRAME_RATE_REDUCED').length, 4);
});

test('a page that shows fewer pictures than its clip has is reported once, after three seconds', () => {
  const { core, diagnostics } = engineCore();
  const { render1 } = core.outputs;
  render1.mediaSourceIds.add('clip');
  const second = () => {
    render1.rateSample.at = clockNow() - 1000;
    render1.capturedFrames += 12;
    updateOutputRates(core, render1);
  };
  for (let count = 0; count < 4; count += 1) second();
  assert.deepEqual(diagnostics, [], 'nothing to compare with while the clip’s own rate is unknown');
  const known = { command: {}, localAudioPrimary: true, at: 0 };
  render1.mediaCommands.set('clip', { ...known, sourceFrameRate: 24, sourceFrameRateReported: true });
  for (let count = 0; count < 5; count += 1) second();
  assert.deepEqual(
    diagnostics.map(({ code }) => code),
    ['RENDER_FRAME_RATE_LOW'],
  );
});

test('48 kHz is spread evenly over a rate that doesn’t divide it', () => {
  const { core } = engineCore({ frameRateN: 60_000, frameRateD: 1001 });
  const frames = Array.from({ length: 5 }, () => samplesForNextFrame(core, core.outputs.render1));
  assert.deepEqual(frames, [800, 801, 801, 801, 801]);
  assert.equal(core.settings.clockRate, 60);
});
