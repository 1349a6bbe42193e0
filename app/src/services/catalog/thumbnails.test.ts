/*
 * Runs the thumbnails against real files, with named pipes standing in for a disk that doesn't
 * answer.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { closeSync, existsSync, mkdirSync, mkdtempSync, openSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { CatalogThumbnails } from './thumbnails.ts';

test('a folder that hangs holds up the pictures of no other, and old pictures make room', {
  skip: process.platform === 'win32' && 'it has no files that hang',
}, async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'torva-pictures-'));
  t.after(() => rmSync(home, { recursive: true }));
  const [dead, pool] = ['Dead', 'Pool'].map((name) => join(home, name)) as [string, string];
  for (const folder of [dead, pool]) mkdirSync(folder);
  const thumbnails = new CatalogThumbnails(join(home, 'pictures'));
  const pictureOf = (root: string, path: string) =>
    thumbnails.pathOf({ root, path, mediaType: 'image', size: 1, mtimeMs: 1 });

  // Five exceed the three drawings that may run at once, so a queue common to both folders would
  // be blocked.
  const silent = Array.from({ length: 5 }, (_, index) => join(dead, `${index}.png`));
  execFileSync('mkfifo', silent); // whoever opens one waits until somebody writes
  const waiting = Promise.allSettled(silent.map((path) => pictureOf(dead, path)));
  const red = join(pool, 'red.png');
  execFileSync('ffmpeg', ['-loglevel', 'error', '-f', 'lavfi', '-i', 'color=red:size=64x36', '-frames:v', '1', red]);
  const first = await pictureOf(pool, red);
  // Room for one and a half pictures: keeping a second one of about the same size pushes out the
  // first.
  const full = new CatalogThumbnails(join(home, 'pictures'), 1.5 * statSync(first).size);
  // The new time gives the unchanged file another identity, so it is drawn again.
  const next = await full.pathOf({ root: pool, path: red, mediaType: 'image', size: 1, mtimeMs: 2 });
  assert.deepEqual([first, next].map(existsSync), [false, true]);

  // Opening for both directions doesn't wait for a partner. The pipes are removed before the
  // writers close, so drawings still queued fail on a missing file instead of hanging, while those
  // already reading get their end of input.
  const writers = silent.map((path) => openSync(path, 'r+'));
  for (const path of silent) rmSync(path);
  for (const writer of writers) closeSync(writer);
  await waiting;
});
