/*
 * Tests saving, loading, listing and deleting rundowns by name against a test database. The
 * services share one connection, so what ProjectService saves can be checked through
 * PlaylistService and the palette service, and the other way round. Each test works with a new
 * account, which keeps its rundowns apart from those of earlier tests in the same database.
 */
import assert from 'node:assert/strict';
import { tmpdir } from 'node:os';
import { after, beforeEach, test } from 'node:test';
import { openTestDatabase } from '../../../../tests/support/testDatabase.ts';
import { colourSchemes, defaultColours } from '../../../shared/graphicColours.ts';
import { UserRepository } from '../../repositories/UserRepository.ts';
import { NewsSuitePackageService } from './NewsSuitePackageService.ts';
import { PlaylistService } from './PlaylistService.ts';
import { ProjectService } from './ProjectService.ts';

const { database, cleanUp } = openTestDatabase();
after(cleanUp);
const db = database.getDb();
const users = new UserRepository(database);
const rundowns = new PlaylistService(db);
const palettes = new NewsSuitePackageService(db);
const saved = new ProjectService(db, tmpdir());

let user = 0;
beforeEach(() => {
  // The random address keeps accounts from clashing, since the database lives through all tests.
  user = users.create({ email: `${crypto.randomUUID()}@example.com` }).id;
});

test('a file name becomes the name of a rundown', () => {
  // Each case has the name given, the file name answered and the rundown's name. Folders are cut
  // off, the extension counts in upper case too, and é and ? each turn into an underscore.
  const cases = [
    ['Show 1', 'Show 1.json', 'Show 1'],
    ['../x/Show.JSON', 'Show.JSON', 'Show'],
    ['Café?.json', 'Caf__.json', 'Caf__'],
    ['/', '.json', ''],
  ] as const;
  for (const [filename, file, name] of cases) {
    assert.equal(saved.savePlaylist(user, filename, []), file);
    assert.ok(rundowns.getUserPlaylists(user).some((rundown) => rundown.name === name));
  }
  // The cast gets a number past the type checker, to reach the check at run time.
  assert.throws(() => saved.savePlaylist(user, 5 as unknown as string, []), /string/);
});

test('a saved rundown comes back row by row, and again through an import', () => {
  const first = rundowns.addItem(user, { f0: 'Ada', placement: { x: 1, y: 2 }, duration: 0, bucketId: 'g' }).item.id;
  // This row names the first one as its pool, so the comparison below would notice ids being
  // renumbered on the way.
  rundowns.addItem(user, { f0: 'Grace', poolId: first, renderTarget: 'both' });
  const rows = rundowns.getUserPlaylist(user);
  saved.savePlaylist(user, 'Show', rows);

  const loaded = saved.loadPlaylist(user, 'Show.json');
  assert.deepEqual(
    loaded.map((row) => [row.id, row.f0, row.placement, row.duration, row.renderTarget, row.poolId, row.bucketId]),
    rows.map((row) => [row.id, row.f0, row.placement, row.duration, row.renderTarget, row.poolId, row.bucketId]),
  );
  // Drops the raw data text from both sides; the values read out of it are still compared.
  const withoutText = ({ data: _, ...row }: Record<string, unknown>) => row;
  assert.deepEqual(rundowns.importPlaylist(user, loaded).map(withoutText), rows.map(withoutText));

  const id = rundowns.getUserPlaylists(user).find((rundown) => rundown.name === 'Show')!.id;
  // The placement was added as { x: 1, y: 2 }; without an origin it gets bottom-left.
  assert.equal(rundowns.getPlaylistById(user, id)[0]?.placement, '1,2,bottom-left');
  assert.equal(saved.loadPlaylist(user, 'Show')[0]?.placement, '1,2,bottom-left');
  assert.deepEqual(saved.loadPlaylist(user, 'Unknown'), []);
});

test('a second save replaces rows and palette and nothing else, a refused one changes nothing', () => {
  const read = () => db.prepare("SELECT id, description FROM playlists WHERE name = 'Show' AND user_id = ?").get(user);
  // An id of 0 is valid, so a check for truthy ids would fail here.
  saved.savePlaylist(user, 'Show', [{ id: 1 }, { id: 0 }], colourSchemes.Signal);
  const before = read();
  saved.savePlaylist(user, 'Show', [{ id: 2 }]);
  // The same id and description show that the rundown's own record was kept and only its content
  // replaced.
  assert.deepEqual(read(), before);
  // The second save named no palette, so the account's own colours, here the defaults, took the
  // place of Signal.
  assert.deepEqual(palettes.loadNamed(user, 'a/b/Show.JSON'), defaultColours);

  // Rows, palette and expected message. In the last case the first row is fine and the second is
  // refused, so a good start must not leave row 3 behind.
  const refused: [unknown, unknown, RegExp][] = [
    ['rows', undefined, /must be an array/],
    [[{ id: 3 }, { f0: 'x' }], undefined, /valid id/],
    [[null], undefined, /valid id/],
    [[{ id: 3 }], { ground: 'blue' }, /ground/],
    [[{ id: 3 }, { id: 4, duration: {} }], undefined, /duration/],
  ];
  for (const [rows, palette, message] of refused) {
    assert.throws(() => saved.savePlaylist(user, 'Show', rows, palette), message);
  }
  assert.deepEqual(
    saved.loadPlaylist(user, 'Show').map((row) => row.id),
    [2],
  );
});

test('rundowns are listed by their last change, deleted by name, and only those of the account', () => {
  // Reading creates the working rundown, which puts an empty Default in the list.
  rundowns.getUserPlaylist(user);
  for (const name of ['Morning', 'Evening']) saved.savePlaylist(user, name, [{ id: 1 }]);
  // Sets Evening's last change far back, so that it comes last although it was saved last.
  db.prepare("UPDATE playlists SET updated_at = '2020-01-01' WHERE name = 'Evening' AND user_id = ?").run(user);
  assert.deepEqual(saved.listPlaylists(user), ['Morning.json', 'Default.json', 'Evening.json']);

  const stranger = users.create({ email: `${crypto.randomUUID()}@example.com` }).id;
  assert.deepEqual(saved.loadPlaylist(stranger, 'Morning'), []);
  assert.throws(() => saved.deletePlaylist(stranger, 'Morning'), /Playlist not found/);

  // Morning has a row, so it stays and the answer is false instead of an error; Default has none
  // and goes.
  assert.equal(saved.deletePlaylist(user, 'Morning', { onlyIfEmpty: true }), false);
  assert.equal(saved.deletePlaylist(user, 'Default.json', { onlyIfEmpty: true }), true);
  assert.equal(saved.deletePlaylist(user, 'Morning'), true);
  assert.deepEqual(saved.listPlaylists(user), ['Evening.json']);
});
