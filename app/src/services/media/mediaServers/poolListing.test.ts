/*
 * Checks when a pool's listing may be taken for complete, with and without the desktop's own word
 * on it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parsePoolListing } from './poolListing.ts';

test('a pool’s list counts as whole only if nothing was cut off, also that of an older desktop', () => {
  const cases: [count: number, told: { hasAllFiles?: boolean }, isWhole: boolean][] = [
    [1199, {}, true],
    [1200, {}, false],
    [1199, { hasAllFiles: false }, false],
    [1200, { hasAllFiles: true }, true],
  ];
  for (const [count, told, isWhole] of cases) {
    // Every other entry is a text file, so 1200 entries leave only 600 clips: the limit must be
    // compared before the filter.
    const clips = Array.from({ length: count }, (_, number) => ({ path: `${number}.${number % 2 ? 'mp4' : 'txt'}` }));
    const json = JSON.stringify({ success: true, clips, folders: [], ...told });
    const { hasAllFiles, hasAllFolders } = parsePoolListing(json, { id: 1, name: 'Gallery' });
    assert.deepEqual([hasAllFiles, hasAllFolders], [isWhole, isWhole], `${count} ${JSON.stringify(told)}`);
  }
});
