/*
 * Runs the local folder source against real files in a temporary folder that is removed at the
 * end. Beside the media root lies a folder that must stay untouched, and two links in the root
 * lead to it. The tests share that root, so most of them work in a collection of their own, and
 * the last one still relies on `News` from the first. They cover simultaneous uploads and moves,
 * file names, broken copies, a hanging disk and paths that lead out of the root.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import {
  closeSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { Readable } from 'node:stream';
import { after, test } from 'node:test';
import type { TricasterConnection } from '../../switchers/TricasterConnectionService.ts';
import { localFolder } from './localFolder.ts';
import type { NewMedia } from './MediaSource.ts';

const home = mkdtempSync(join(tmpdir(), 'torva-folder-'));
const root = join(home, 'Clips');
const outside = join(home, 'outside');
for (const folder of [root, outside]) mkdirSync(folder);
writeFileSync(join(outside, 'secret.mp4'), 'secret');
// One link is a folder and the other a file, because they are stopped at different points: the
// first when the folder is resolved, the second because it is no regular file itself.
symlinkSync(outside, join(root, 'link'));
symlinkSync(join(outside, 'secret.mp4'), join(root, 'link.mp4'));
after(() => rmSync(home, { recursive: true }));

const source = { id: 1, name: 'Clips', url: root } as TricasterConnection;
const media = (name: string, content: string, more: Partial<NewMedia> = {}): NewMedia => ({
  name,
  collection: '',
  size: content.length,
  read: () => Readable.from([Buffer.from(content)]),
  mediaId: '',
  tags: [],
  ...more,
});
const place = (name: string, content: string, more?: Partial<NewMedia>) =>
  localFolder.place(source, media(name, content, more));
/**
 * `assert.rejects` compares only the properties named here, so the wording of a refusal stays
 * free.
 */
const status = (statusCode: number) => ({ statusCode });

test('files of one name that come at once are all kept, under names of their own', async () => {
  const contents = Array.from({ length: 20 }, (_, index) => `clip ${index}`);
  const placed = await Promise.all(contents.map((text) => place('a.tar.mp4', text, { collection: 'News/2024' })));
  assert.deepEqual(placed.map(({ path }) => readFileSync(path, 'utf8')).sort(), contents.sort());
  // The first file keeps its name and the second gets 2, so 20 files end at `a.tar-20.mp4`. The
  // number goes before the last extension only.
  const names = Array.from({ length: 20 }, (_, index) => (index ? `a.tar-${index + 1}.mp4` : 'a.tar.mp4'));
  assert.deepEqual(readdirSync(join(root, 'News/2024')).sort(), names.sort());
  // Which number the first upload got depends on the race, so the expected path below is built
  // from its own base name. Its content, `clip 0`, shows that the upload of the same plain name
  // which follows didn't replace it.
  const moved = await localFolder.move!(source, placed[0]!.path, '');
  await place('a.tar.mp4', 'new');
  assert.equal(await localFolder.move!(source, moved!.path, ''), null);
  assert.deepEqual([moved!.path, readFileSync(moved!.path, 'utf8')], [join(root, basename(placed[0]!.path)), 'clip 0']);
});

test('of several who move a file at once one does, and it lies in one place', async () => {
  // One race could turn out well by chance, hence the rounds.
  for (let round = 0; round < 20; round += 1) {
    const { path } = await place('wanted.mp4', 'x', { collection: 'Moves' });
    const moves = ['One', 'Two', 'Three'].map((to) => localFolder.move!(source, path, `Moves/${to}`));
    const ends = await Promise.allSettled(moves);
    assert.equal(ends.filter(({ status }) => status === 'fulfilled').length, 1);
    const left = readdirSync(join(root, 'Moves'), { recursive: true }).filter((name) => String(name).endsWith('.mp4'));
    // Each round leaves its one file behind, so after round 0 there is one and after round 19
    // there are 20. More would mean a copy in two places, fewer that a file was overwritten or
    // lost.
    assert.equal(left.length, round + 1, left.join());
  }
});

test('a name is changed no more than a file system needs', async () => {
  // This character takes three bytes in UTF-8. 78 of them and `.mov` make 238 bytes, where one
  // more would make 241; `a. ` and 79 of them make exactly 240. So names are cut by bytes, at
  // whole characters, and a real extension survives.
  const long = '青'.repeat(400);
  const names: [string, string | RegExp][] = [
    ['..hidden.mov', 'hidden.mov'],
    ['a?b  c.mov', 'a_b c.mov'],
    [`${long}.mov`, `${'青'.repeat(78)}.mov`],
    [`a. ${long}`, /^a\. 青{79}$/],
    ['...', /^media-\d+$/],
  ];
  for (const [given, got] of names)
    assert.match((await place(given, 'x', { collection: 'Names' })).path.split('/').at(-1)!, new RegExp(got));
});

test('of a file that breaks off or is cancelled nothing stays', async () => {
  mkdirSync(join(root, 'Broken'));
  const abandoned = join(root, 'Broken', `.torva-${randomUUID()}`);
  writeFileSync(abandoned, 'an earlier system was ended here');
  // A hidden file may belong to an upload that is still running, so this one is dated back to 1970
  // to count as abandoned. The next upload into the folder clears it away.
  utimesSync(abandoned, 0, 0);
  const cancelled = AbortSignal.abort(new Error('Upload cancelled'));
  // Four bytes arrive where eight were announced, so the copy must fail although its stream ended
  // normally.
  await assert.rejects(place('b.mp4', 'half', { collection: 'Broken', size: 8 }), /expected 8 bytes, found 4/);
  await assert.rejects(place('b.mp4', 'whole', { collection: 'Broken', signal: cancelled }));
  // Three things must be gone: the abandoned file, the half copy and whatever the cancelled upload
  // had begun.
  assert.deepEqual(readdirSync(join(root, 'Broken')), []);
});

test('a source that moves off a dead disk answers at once', {
  skip: process.platform === 'win32' && 'it has no files that hang',
}, async () => {
  const dead = join(home, 'Dead');
  const clip = join(dead, 'clip.mp4');
  mkdirSync(dead);
  writeFileSync(clip, 'clip');
  // Opened while it is still a regular file, since a pipe would be answered with null. The reads
  // below then meet the pipe at the same path.
  const file = await localFolder.open({ ...source, url: dead }, clip);
  rmSync(clip);
  execFileSync('mkfifo', [clip]); // whoever opens it waits until somebody writes
  // Several reads hang at once, so that listing the other folder would stall too if the sources
  // shared what they wait on.
  const readers = [1, 2, 3].map(() => file!.read());
  assert.ok((await localFolder.list(source)).clips.length > 0);
  // Opened for reading and writing, the pipe gets its writer without waiting for another side, and
  // that releases the hanging opens. It is closed only after the readers are, or they could hang
  // again.
  const writer = openSync(clip, 'r+');
  for (const reader of readers) reader.destroy();
  await Promise.all(readers.map((reader) => once(reader, 'close')));
  closeSync(writer);
});

test('nothing outside the folder is written, moved or deleted', async () => {
  // These lead out by dots, by a link, by a link with a folder behind it that doesn't exist yet,
  // and by an absolute path. For the third the nearest existing parent is what gets resolved.
  for (const collection of ['../outside', 'link', 'link/new', outside]) {
    await assert.rejects(place('c.mp4', 'c', { collection }), status(403), collection);
    await assert.rejects(localFolder.createCollection(source, collection), status(403), collection);
  }
  // The status that deleting gives. What lies outside looks unreachable, a link in the root or a
  // folder is no deletable file, and a missing one is simply gone.
  const secrets: [string, number][] = [
    ['../outside/secret.mp4', 502],
    [join(outside, 'secret.mp4'), 502],
    ['link/secret.mp4', 502],
    ['a\0.mp4', 502],
    ['link.mp4', 400],
    ['News', 400],
    ['gone.mp4', 404],
  ];
  for (const [path, code] of secrets) {
    await assert.rejects(localFolder.delete(source, path), status(code), path);
    // Moving opens the file first and so refuses with other codes than deleting; here it counts
    // only that it fails.
    await assert.rejects(localFolder.move!(source, path, 'Stolen'), path);
  }
  assert.deepEqual(readdirSync(outside), ['secret.mp4']);
  // When the whole root is missing, deleting must not say 404: the file may still exist on a share
  // that is merely away.
  const unplugged = { ...source, url: join(home, 'unplugged') };
  await assert.rejects(localFolder.delete(unplugged, 'a.mp4'), status(502));
  await assert.rejects(localFolder.place(unplugged, media('a.mp4', 'a')), status(400));
});
