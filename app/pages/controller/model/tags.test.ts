/*
 * Checks that a line made from tags gives the same tags back, even with commas, quotes or other
 * scripts in them, and that carelessly typed lines still split into trimmed, non-empty tags.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { lineOfTags, tagsIn } from './tags.ts';

test('tags that nobody touched stay as they are when others are added', () => {
  const tags = ['night', 'Hall A, left', '12" vinyl', '"live", take 2', '"', ',', 'été 青'];
  assert.deepEqual(tagsIn(lineOfTags(tags)), tags);
  assert.deepEqual(tagsIn(`${lineOfTags(tags)}, new ,, one`), [...tags, 'new', 'one']);
  const typed: [string, string[]][] = [
    ['', []],
    [' a,b , ', ['a', 'b']],
    ['a, "b, c', ['a', 'b, c']],
    ['"a" x, b', ['a', 'b']],
  ];
  for (const [line, wanted] of typed) assert.deepEqual(tagsIn(line), wanted, line);
});
