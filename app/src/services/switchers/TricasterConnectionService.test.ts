/*
 * Tests how sources are stored, with a real database and key files in a temporary folder, and how
 * their locations are normalized. Services opened by open() share the database, so a second one
 * shows what was really stored and not what the first remembers. The tests also share one user,
 * whose source names must differ, so each picks its own.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, mock, test } from 'node:test';
import { openTestDatabase } from '../../../../tests/support/testDatabase.ts';
import { UserRepository } from '../../repositories/UserRepository.ts';
import { CredentialVault } from '../../utils/secrets/credentialVault.ts';
import { normalizeBaseUrl, validateLocalFolder } from './locations.ts';
import { TricasterConnectionService } from './TricasterConnectionService.ts';

const folder = mkdtempSync(join(tmpdir(), 'torva-sources-'));
const { database, cleanUp } = openTestDatabase();
after(() => {
  cleanUp();
  rmSync(folder, { recursive: true });
});
const db = database.getDb();
const user = new UserRepository(database).create({ email: 'a@example.com' }).id;
/**
 * The same key name leads to the same file, so a new service can read credentials that another one
 * stored; a different name stands for a lost key.
 */
const open = (key = 'credentials.key') => new TricasterConnectionService(db, new CredentialVault(join(folder, key)));

test('sources have a name each, and credentials that only the server reads', () => {
  // Written past the service, as a row whose credentials are still plain text. The check below
  // expects that neither this text nor the new password is left readable in the column.
  db.prepare("INSERT INTO tricaster_connections (user_id, name, url, auth) VALUES (?, 'Old', 'u', 'clear')").run(user);
  const sources = open();
  const added = sources.addConnection(user, null, ' Mixer ', 'http://10.0.0.5', { auth: 'admin:secret' });
  const stored = db.prepare('SELECT auth FROM tricaster_connections').pluck().all().join();
  assert.ok(!/clear|secret/.test(stored));
  assert.deepEqual(
    sources.getConnections(user).map(({ id }) => open().getConnection(id)!.auth),
    ['admin:secret', 'clear'],
  );
  // The name was entered with spaces around it and still collides, so names are compared after
  // trimming.
  assert.throws(() => sources.addConnection(user, null, 'Mixer', 'x'), { statusCode: 409 });
  assert.throws(() => sources.updateConnection(added.id, { name: 'Old', url: 'x' }), { statusCode: 409 });
  // Keeping its own name is no conflict for a source. No credentials are given here, and the next
  // line expects the old ones to survive.
  assert.equal(sources.updateConnection(added.id, { name: 'Mixer', url: 'x' }), true);
  assert.equal(sources.getConnection(added.id)!.auth, 'admin:secret');

  mock.method(console, 'warn', () => {});
  const afterLoss = open('another.key');
  // With another key the credentials read as null instead of making the whole source unreadable,
  // and new ones can then be saved.
  assert.equal(afterLoss.getConnection(added.id)!.auth, null);
  assert.equal(afterLoss.updateConnection(added.id, { name: 'Mixer', url: 'x', auth: 'new' }), true);
});

test('a source from elsewhere counts as known here only as long as somebody here has the same one', () => {
  const sources = open();
  const own = sources.addConnection(user, null, 'Own', 'http://mixer');
  const elsewhere = { name: 'Elsewhere', url: 'http://mixer', chosenElsewhere: true };
  const { id } = sources.addConnection(user, null, elsewhere.name, elsewhere.url, elsewhere);
  // Reads the source anew at each call, because the answer can change through other sources:
  // deleting the own one below makes this one unknown.
  const isUnknown = () => Boolean(sources.getConnection(id)!.unknown_here);
  sources.updateConnection(id, elsewhere);
  assert.equal(isUnknown(), false);
  sources.deleteConnection(own.id);
  assert.equal(isUnknown(), true);
  // Saving it once as chosen here makes it known by itself. The later save from elsewhere doesn't
  // take that back, although no other source has its address any more.
  sources.updateConnection(id, { ...elsewhere, chosenElsewhere: false });
  sources.updateConnection(id, elsewhere);
  assert.equal(isUnknown(), false);
});

test('flags that nobody set follow the kind of source', () => {
  const flags = (sourceType: string) => {
    // The kind doubles as the name, which keeps the three sources of this user apart.
    const source = open().addConnection(user, null, sourceType, 'x', {
      sourceType,
      targetDdr: 'DDR3',
      showOnSwitcher: 1,
    });
    return [source.source_type, source.target_ddr, source.show_on_switcher, source.use_ndi_video];
  };
  // All three ask to be shown on the switcher, but only the tricaster kind keeps the 1. Nobody
  // sets the NDI flag, so it comes from the kind: 0 for the ATEM, 1 for the others.
  assert.deepEqual(flags('Media-Library'), ['media_server', 'ddr3', 0, 1]);
  assert.deepEqual(flags('ATEM'), ['blackmagic_atem', 'ddr3', 0, 0]);
  assert.deepEqual(flags('something'), ['tricaster', 'ddr3', 1, 1]);
});

test('locations are stored in one form, or refused', async () => {
  // The kind decides the form: a bare host gets http for a tricaster and https for a media_server,
  // while an atem keeps the host alone. Path, query and fragment are dropped, but a port stays in
  // a web address.
  const cases: [string, string, string | RegExp][] = [
    ['10.0.0.5/login?x=1#top', 'tricaster', 'http://10.0.0.5'],
    ['pool.local:9156/', 'media_server', 'https://pool.local:9156'],
    ['atem-studio', 'atem', 'atem-studio'],
    ['udp://10.0.0.9:9910', 'atem', '10.0.0.9'],
    ['http://archive.example', 'record_library', /require HTTPS/],
    ['ftp://10.0.0.5', 'tricaster', /Only http\/https/],
    ['  ', 'tricaster', /Invalid URL/],
    ['http://', 'tricaster', /Invalid URL/],
  ];
  for (const [entered, type, expected] of cases) {
    if (typeof expected === 'string') assert.equal(normalizeBaseUrl(entered, type), expected, entered);
    else assert.throws(() => normalizeBaseUrl(entered, type), expected, entered);
  }

  // A file URL and a path with a needless dot must both give the plain folder, so that one folder
  // isn't stored in two ways.
  for (const entered of [`file://${folder}`, `${folder}/./`]) assert.equal(await validateLocalFolder(entered), folder);
  await assert.rejects(validateLocalFolder(`${folder}/missing`), /does not exist/);
  await assert.rejects(validateLocalFolder(import.meta.filename), /not a folder/);
  await assert.rejects(validateLocalFolder('  '), /Invalid URL/);
});
