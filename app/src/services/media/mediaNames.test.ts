/*
 * Checks how a copy's file name is put together from a title and a path.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { resolveMediaUploadFileName } from './mediaNames.ts';

test('a copy has its title’s whole name, and the ending of its file', () => {
  // Title, path, expected name: `title.png` still gets `.mov`, since the path's ending decides,
  // and an empty title falls back to the path.
  const copies: [string, string, string][] = [
    ['AC/DC live', 'shows/1a2b.mp4', 'AC_DC live.mp4'],
    ['title.png', 'News/title.png.mov', 'title.png.mov'],
    ['Opening.MP4', 'D:\\Media\\opening.mp4', 'Opening.MP4'],
    ['', 'D:\\Media\\opening.mp4', 'opening.mp4'],
  ];
  for (const [name, path, called] of copies) assert.equal(resolveMediaUploadFileName({ name, path }, path), called);
});
