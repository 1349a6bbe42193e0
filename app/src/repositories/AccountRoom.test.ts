/*
 * Tests the limits on what an account may store, through the services that save, open and change
 * rundowns. One test makes the disk look nearly full, the other makes one account look too large;
 * both check that refused changes fail with 413 while harmless ones still work. They share one
 * database and a replaced statfsSync, so the simulated free space carries over from one test to
 * the next.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { after, test } from 'node:test';
import { openTestDatabase } from '../../../tests/support/testDatabase.ts';
import { OpenRundownService } from '../services/rundown/OpenRundownService.ts';
import { PlaylistService } from '../services/rundown/PlaylistService.ts';
import { ProjectService } from '../services/rundown/ProjectService.ts';
import { UserRepository } from './UserRepository.ts';

const { database, cleanUp } = openTestDatabase();
after(cleanUp);
const db = database.getDb();
const users = new UserRepository(database);
const desk = new PlaylistService(db);
const saved = new ProjectService(db, `${db.name}-projects`);
const rundowns = new OpenRundownService(db, desk, saved);

/**
 * Well above the 16 KiB of growth from which the disk is checked.
 */
const LONG = 'x'.repeat(100_000);
const rows = (text: string) => [{ id: 1, template: 'x', f0: text }];
/**
 * An edit takes two steps: the item on the desk changes first, then the open rundown is told.
 */
const change = (userId: number, text: string) => {
  desk.updateItem(userId, 1, { f0: text });
  rundowns.changed(userId);
};
const NO_ROOM = { statusCode: 413, message: /no room left/ };
const DISK = { statusCode: 413, message: /disk of this service is nearly full/ };

/** How much of a disk of 100 GB is free. */
function setFree(gigabytes: number): void {
  // 100,000 blocks of 1 MB make 100 GB; setFree(0.9) leaves 900 blocks, which is 0.9 GB.
  const disk = { bsize: 1e6, blocks: 100_000, bavail: gigabytes * 1000 };
  fs.statfsSync = (() => disk) as unknown as typeof fs.statfsSync;
  // Modules that import statfsSync by name see the replacement only after this call.
  syncBuiltinESMExports();
}
/**
 * Taken while the module loads, before a test replaces it, so that the real function can be put
 * back.
 */
const { statfsSync } = fs;
after(() => {
  fs.statfsSync = statfsSync;
  syncBuiltinESMExports();
});

test('while the disk has little left, words are still changed and rundowns opened, but nothing large is stored', () => {
  const { id } = users.create({ email: 'disk@example.com' });
  setFree(50);
  saved.savePlaylist(id, 'first', rows(LONG));
  saved.savePlaylist(id, 'second', rows(LONG));
  setFree(0.9);
  assert.throws(() => saved.savePlaylist(id, 'third', rows(LONG)), DISK);
  assert.deepEqual(saved.listPlaylists(id).sort(), ['first.json', 'second.json'], 'nothing is left of it');
  rundowns.open(id, 'first.json');
  // This adds 11 characters, far below 16 KiB, so the full disk does not matter.
  change(id, `${LONG} and a word`);
  rundowns.open(id, 'second.json');
  assert.match(String(saved.loadPlaylist(id, 'first.json')[0]!.f0), /and a word$/);
  // Here the text grows by about 100,000 characters, which does bring in the disk check.
  assert.throws(() => change(id, LONG + LONG), DISK);
  saved.deletePlaylist(id, 'first.json');
  // The next test needs a disk with space, or its savings would fail for the wrong reason.
  setFree(50);
});

test('who keeps too much opens, shortens and deletes his rundowns, and gets no more by copying them', () => {
  const { id } = users.create({ email: 'room@example.com' });
  for (const name of ['first', 'second']) saved.savePlaylist(id, name, rows(LONG));
  rundowns.open(id, 'first.json');
  // Only the recorded size is 2 GiB; no such content has to be written to fill the account's room.
  db.prepare("INSERT INTO playlists (user_id, name, bytes) VALUES (?, 'Huge', ?)").run(id, 2 * 1024 ** 3);
  // Even an empty text is refused, as whatever is stored counts as 16 KiB at least.
  assert.throws(() => saved.savePlaylist(id, 'third', rows('')), NO_ROOM);
  assert.throws(() => change(id, LONG + LONG), NO_ROOM);
  assert.throws(() => rundowns.saveAs(id, 'Copy', false), NO_ROOM);
  // The account is still over its limit, but a change that does not raise the total passes.
  change(id, 'short');
  rundowns.open(id, 'second.json');
  assert.equal(saved.loadPlaylist(id, 'first.json')[0]!.f0, 'short');
  saved.deletePlaylist(id, 'Huge.json');
  // With the huge entry gone, the same account can store large rundowns again.
  saved.savePlaylist(id, 'third', rows(LONG));
});
