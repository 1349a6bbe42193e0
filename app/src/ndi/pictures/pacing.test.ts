/*
 * Checks how an output's rates follow demand and load, and how sound is divided among pictures.
 * The tests work on outputs of a support engine and move a clock by hand, so spans of many seconds
 * pass at once. Overload and calm are counted in calls, one for each second, and need no clock.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { engineCore } from '../../../../tests/support/engineCore.ts';
import type { NdiMediaItem } from '../media.ts';
import { captureFrameRate, sendFrameRate } from './frameRates.ts';
import { slowDown, speedUp, updateOutputRates } from './pacing.ts';
import { samplesPerFrame } from './videoLoop.ts';

// The clock goes on when a test says so: else a busy computer lets time pass between one line and the next.
let now = performance.now();
// Replaced for the whole file; the time carries on from one test to the next and only grows.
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
  const countReceivers = (count: number) => render1.sending.take({ type: 'connections', outputId: 'render1', count });
  countReceivers(1);
  countReceivers(0);
  // The receiver still counts after 29 seconds and no longer after 30.001.
  now += 29_000;
  assert.deepEqual(rates(), [25, 25], 'a receiver that left counts for a while');
  now += 1001;
  assert.deepEqual(rates(), [10, 1]);
  // The microphone counts for painting only, so sending stays at the idle rate of 1.
  render1.sound.microphones.configure({});
  assert.deepEqual(rates(), [25, 1], 'an open microphone keeps the page painting');
});

test('lasting overload halves the rate down to 10, calm brings it back in steps', () => {
  const { core, diagnostics } = engineCore({ programOutputFrameRate: 50 });
  const { render1 } = core.outputs;
  const seconds = (overloaded: boolean, count: number) => {
    for (let second = 0; second < count; second += 1) {
      if (overloaded) slowDown(core, render1, 'sender queue');
      else speedUp(core, render1);
    }
    return render1.pace.frameRate;
  };
  // Overload must last three seconds in a row: two, a calm one and two more never reach that.
  assert.deepEqual([seconds(true, 2), seconds(false, 1), seconds(true, 2)], [50, 50, 50], 'a calm second starts over');
  // The first second here is the third in a row, so 50 becomes 25. Then 12.5 is rounded down to
  // 12, and half of that is lifted to the lowest rate, 10, where nine more seconds change nothing.
  assert.deepEqual([seconds(true, 1), seconds(true, 3), seconds(true, 3), seconds(true, 9)], [25, 12, 10, 10]);
  assert.equal(render1.pace.reason, 'sender queue');
  // The fifth calm second lifts 10 to 25, the fixed first step; five more double that to 50, the
  // rate that was set, which also clears the reason.
  assert.deepEqual([seconds(false, 4), seconds(false, 1), seconds(false, 5)], [10, 25, 50]);
  assert.equal(render1.pace.reason, null);

  slowDown(core, render1, 'audio sender queue delay', true);
  assert.equal(render1.pace.frameRate, 25, 'delayed sound halves it at once');
  // Three halvings under lasting load and the one at once; calls that left the rate alone report
  // nothing.
  assert.equal(diagnostics.filter(({ code }) => code === 'NDI_ADAPTIVE_FRAME_RATE_REDUCED').length, 4);
});

test('a page that shows fewer pictures than its clip has is reported once, after three seconds', () => {
  const { core, diagnostics } = engineCore();
  const { render1 } = core.outputs;
  render1.items.set('clip', { sourceFrameRate: null } as NdiMediaItem);
  const second = () => {
    now += 1000;
    // Only the number of pictures matters here, so they can be empty. Twelve a second are below 85
    // % of the clip's 24, which is 20.4.
    for (let picture = 0; picture < 12; picture += 1) render1.picture.replace(Buffer.alloc(0));
    updateOutputRates(core, render1);
  };
  for (let count = 0; count < 4; count += 1) second();
  assert.deepEqual(diagnostics, [], 'nothing to compare with while the clip’s own rate is unknown');
  render1.items.set('clip', { sourceFrameRate: 24 } as NdiMediaItem);
  // The third short second reports it, and the two after that don't repeat it.
  for (let count = 0; count < 5; count += 1) second();
  assert.deepEqual(
    diagnostics.map(({ code }) => code),
    ['RENDER_FRAME_RATE_LOW'],
  );
});

test('48 kHz is spread evenly over a rate that doesn’t divide it', () => {
  // At 60000/1001 pictures a second each one lasts 800.8 samples, so five take exactly 4004: one
  // of 800 and four of 801.
  const { core } = engineCore({ frameRateN: 60_000, frameRateD: 1001 });
  const frames = Array.from({ length: 5 }, samplesPerFrame(core.settings));
  assert.deepEqual(frames, [800, 801, 801, 801, 801]);
  assert.equal(core.settings.clockRate, 60);
});
