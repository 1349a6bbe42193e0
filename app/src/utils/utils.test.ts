/*
 * Checks small helpers for paths, times, numbers, queues and files, each through its results
 * alone. The file tests work in a fresh temporary folder and remove it afterwards.
 */
import assert from 'node:assert/strict';
import { mkdtemp, readdir, readFile, rm, stat, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import test from 'node:test';
import { parseStoredTime } from '../../shared/storedTime.ts';
import { LimitedFolder } from './files/LimitedFolder.ts';
import { placeNumbered, replaceFile, replaceFileSync } from './files/onDisk.ts';
import { inside } from './files/paths.ts';
import { LatestMap } from './kept/LatestMap.ts';
import { limited } from './looseValues.ts';
import { SerialQueue } from './turns/SerialQueue.ts';

test('a path from outside stays below its root', () => {
  const root = '/data/Templates';
  // Two dots are fine within the root or as the start of a name.
  for (const path of ['a/b.html', 'a/../b', '..hidden']) assert.ok(inside(root, path)?.startsWith(`${root}/`), path);
  // `../Templates` leads back to the root itself, which counts as outside. `../Templates2/x` gives
  // a path that begins with the same letters as the root, so comparing without the slash would let
  // it through.
  for (const path of ['', '.', '..', '../Templates', 'a/../../x', '/etc/passwd', '../Templates2/x', 'a\0b'])
    assert.equal(inside(root, path), null, path);
});

test('both stored time formats read as UTC', () => {
  // `Date.UTC` counts months from zero: 2 is March.
  assert.equal(parseStoredTime('2026-03-01 10:00:00'), Date.UTC(2026, 2, 1, 10));
  assert.equal(parseStoredTime('2026-03-01T10:00:00.250Z'), Date.UTC(2026, 2, 1, 10, 0, 0, 250));
  for (const text of ['', null, 'yesterday']) assert.equal(parseStoredTime(text), null);
});

test('numbers from outside are limited, what is no number gives the fallback', () => {
  // The limits are 24 to 180, the fallback is 64. `null` and an empty text convert to 0 in
  // JavaScript and so end at the lower limit, while `undefined` and `x` convert to NaN. Infinity
  // gets the fallback, not 180.
  const cases: [unknown, number][] = [
    [500, 180],
    ['30', 30],
    [null, 24],
    ['', 24],
    [undefined, 64],
    ['x', 64],
    [Number.POSITIVE_INFINITY, 64],
  ];
  for (const [value, expected] of cases) assert.equal(limited(value, 24, 180, 64), expected, String(value));
});

test('a serial queue keeps the order of a key and goes on after a failure', async () => {
  const queue = new SerialQueue();
  const seen: string[] = [];
  const failing = queue.run('a', async () => {
    // Waiting a turn of the loop gives the other key time to overtake; otherwise the order below
    // would not show that keys are independent.
    await new Promise((done) => setImmediate(done));
    seen.push('first');
    throw new Error('broken');
  });
  // Queued while the first still runs, and started although that one rejects.
  const following = queue.run('a', () => seen.push('second'));
  await queue.run('b', () => seen.push('other key'));
  await assert.rejects(failing, /broken/);
  await following;
  assert.deepEqual(seen, ['other key', 'first', 'second']);
});

test('the latest entries stay, and one that is set again is new again', () => {
  // Room for two: setting `a` again makes `b` the oldest, so `c` pushes out `b`.
  const latest = new LatestMap<string, number>(2).set('a', 1).set('b', 2).set('a', 3).set('c', 4);
  assert.deepEqual(
    [...latest],
    [
      ['a', 3],
      ['c', 4],
    ],
  );
});

test('files are replaced whole and placed under free names', async (t) => {
  const folder = await mkdtemp(join(tmpdir(), 'torva-files-'));
  t.after(() => rm(folder, { recursive: true }));
  const secret = join(folder, 'secret.json');
  await replaceFile(secret, 'one', { secret: true });
  replaceFileSync(secret, 'two', { secret: true });
  assert.equal(await readFile(secret, 'utf8'), 'two');
  // The mask drops the file type bits and leaves the permissions.
  assert.equal((await stat(secret)).mode & 0o777, 0o600);
  await assert.rejects(replaceFile(join(folder, 'missing', 'x'), ''), { code: 'ENOENT' });

  const sources = ['a', 'b', 'c'].map((name) => join(folder, `${name}.part`));
  await Promise.all(sources.map((source) => writeFile(source, source)));
  // All three want the same name at once. Each must get its own, and no `.part` file may stay
  // behind.
  await Promise.all(sources.map((source) => placeNumbered(source, folder, 'clip.mov')));
  assert.deepEqual((await readdir(folder)).sort(), ['clip (2).mov', 'clip (3).mov', 'clip.mov', 'secret.json']);
});

test('a limited folder loses its oldest files, also those of earlier runs', async (t) => {
  const path = await mkdtemp(join(tmpdir(), 'torva-limited-'));
  t.after(() => rm(path, { recursive: true }));
  const write = (folder: LimitedFolder, name: string) => folder.write(name, Buffer.alloc(10));
  const before = new LimitedFolder(path, 30);
  // The index becomes the file time in seconds: `b` is oldest, then `a`, then `c`. The order
  // differs from that of the names, so sorting by name would fail.
  for (const [age, name] of ['b', 'a', 'c'].entries()) {
    await write(before, name);
    await utimes(join(path, name), age, age);
  }
  // A new instance has to learn the ages from the disk. With 10 bytes a file, 30 bytes hold three,
  // so `d` costs `b` its place.
  const after = new LimitedFolder(path, 30);
  await write(after, 'd');
  assert.deepEqual((await readdir(path)).sort(), ['a', 'c', 'd']);
  // Written again, `a` is new again, so `e` pushes out `c` instead.
  await write(after, 'a');
  await write(after, 'e');
  assert.deepEqual((await readdir(path)).sort(), ['a', 'd', 'e']);
  assert.equal(await after.read('c'), null);
});
