/*
 * Runs ReadableChanges on a mocked clock with letters that never arrive, then with some that do,
 * and compares the last text shown.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { ReadableChanges } from './readableChanges.ts';

test('a text that changes again and again is seen in the end, also when its letters never come', async () => {
  mock.timers.enable({ apis: ['setTimeout'] });
  const changes = new ReadableChanges();
  const never = new Promise(() => {});
  const shown: number[] = [];
  for (let goals = 1; goals <= 6; goals++) {
    void changes.show(never, () => shown.push(goals));
    // The limit of 20 s starts with the first change and ends at the fourth tick.
    mock.timers.tick(5000);
    // Not mocked, so waiting promises run on here.
    await new Promise(setImmediate);
  }
  assert.equal(shown.at(-1), 6);
  void changes.show(Promise.resolve(), () => shown.push(7));
  await new Promise(setImmediate);
  void changes.show(never, () => shown.push(8));
  await new Promise(setImmediate);
  assert.equal(shown.at(-1), 7, 'the next ones wait again');
  mock.timers.reset();
});
