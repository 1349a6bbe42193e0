/*
 * Drives whileAnswering with a mocked clock: five calls that each take eight seconds must not end
 * a listing, while a sixth that stays unanswered must end it with a 504.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { callFiles, whileAnswering } from './fileCalls.ts';

test('a long listing ends when its source has fallen silent, and not before', async ({ mock }) => {
  mock.timers.enable({ apis: ['setInterval'] });
  const source = '/media/studio';
  let answer = () => {};
  const slow = () => callFiles(source, () => new Promise<void>((resolve) => (answer = resolve)));
  const work = (async () => {
    for (let call = 0; call < 5; call += 1) await slow();
    return slow();
  })();
  let end = '';
  const listed = whileAnswering(source, work).catch(({ statusCode }) => (end = String(statusCode)));
  for (let call = 0; call < 5; call += 1) {
    mock.timers.tick(8000);
    answer();
    // setImmediate is not mocked, so the answered call can settle and the next one set its own
    // answer before the clock moves on.
    await new Promise(setImmediate);
  }
  assert.equal(end, '');
  // One tick notices the last answer and sets the count back to zero, the next ten make up the
  // silence: the listing fails at 11 of these 12 seconds.
  mock.timers.tick(12_000);
  await listed;
  assert.equal(end, '504');
});
