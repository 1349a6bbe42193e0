/*
 * Checks how seat carries keys over when some leave, others join or the lines become fewer.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { seat } from './seats.ts';

test('what is on air keeps its line as long as there is one, and is never left out', () => {
  const full = seat([], ['a', 'b', 'c', 'd'], 4);
  assert.deepEqual(seat(full, ['a', 'd'], 4), ['a', null, null, 'd']);
  assert.deepEqual(seat(full, ['a', 'd', 'e'], 3), ['a', 'd', 'e']);
  // Three lines for four keys: the fourth is appended, so the result is longer than asked.
  assert.deepEqual(seat(full, ['a', 'b', 'c', 'd'], 3), full);
});
