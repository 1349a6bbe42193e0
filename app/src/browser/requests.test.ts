/*
 * Pins the limits: priorities are whole numbers from -999 to 999, with undefined read as -1, and
 * row keys have 1 to 4096 characters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { browserPriority, browserRow } from './requests.ts';

test('requests are checked', () => {
  assert.deepEqual([undefined, 999, -999].map(browserPriority), [-1, 999, -999]);
  for (const wrong of [1000, -1000, 2.5, null, '5']) assert.throws(() => browserPriority(wrong));
  assert.equal(browserRow('x'.repeat(4096)).length, 4096);
  for (const wrong of ['', 'x'.repeat(4097), 7]) assert.throws(() => browserRow(wrong));
});
