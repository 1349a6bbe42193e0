/*
 * Checks the initials for extra spaces, short names, characters that take two code units, and
 * names that are blank or absent.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { userInitials } from './userInitials.ts';

test('initials come from the first two names, else from what is there of the name or the address', () => {
  const cases = [
    ['Blue Fox', 'BF'],
    [' Blue  Fox Studio', 'BF'],
    ['fox', 'FO'],
    ['x', 'X'],
    ['𝒜da 𝓔xample', '𝒜𝓔'],
    ['架空 花子', '架花'],
    ['  ', 'JO'],
    [undefined, 'JO'],
  ] as const;
  for (const [name, initials] of cases) assert.equal(userInitials({ name, email: 'joan@example.com' }), initials);
  // With neither name nor address the letter U is left.
  assert.equal(userInitials({ name: '', email: '' }), 'U');
});
