/*
 * Runs the sharing service against a test database and a temporary folder, with real settings
 * files and pool folders on disk. The tests share one service and one database; before each, the
 * data folder is removed and a new operator is created, so settings start empty while older users
 * and their sources remain.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, beforeEach, test } from 'node:test';
import { openTestDatabase } from '../../../../tests/support/testDatabase.ts';
import { UserRepository } from '../../repositories/UserRepository.ts';
import { CredentialVault } from '../../utils/secrets/credentialVault.ts';
import { TricasterConnectionService } from '../switchers/TricasterConnectionService.ts';
import { MediaServerHostService } from './MediaServerHostService.ts';

const { database, cleanUp } = openTestDatabase();
const home = mkdtempSync(join(tmpdir(), 'torva-pool-'));
after(() => {
  cleanUp();
  rmSync(home, { recursive: true });
});
const users = new UserRepository(database);
const sources = new TricasterConnectionService(database.getDb(), new CredentialVault(join(home, 'credentials.key')));
const config = { database: { path: join(home, 'data/database.sqlite') }, server: { port: 9156, host: '' } };
const host = new MediaServerHostService(config, sources, () => 9158);
/**
 * Name and address suffice to compare sources; ids would depend on what earlier tests created.
 */
const namesOf = (user: number) => sources.getConnections(user).map(({ name, url }) => [name, url]);

let operator: number;
beforeEach(({ name }) => {
  rmSync(join(home, 'data'), { recursive: true, force: true });
  // The test names differ in length, so each test gets an operator with an address of its own.
  operator = users.create({ email: `${name.length}@example.com` }).id;
});

test('the pool is off until it is started, and keeps its key until there is a new one', async () => {
  const poolPath = join(home, 'data/MediaPool');
  // Nobody is named here, so the pool stays without an owner and no source is looked up for it.
  const { lanAddresses, baseUrl, ...off } = await host.getStatus();
  const nothing = { tricasterActive: false, hasLocalFolderSource: false, serverPort: 9158 };
  assert.deepEqual(off, { enabled: false, poolPath, poolExists: false, token: '', ...nothing });
  assert.equal(baseUrl, `http://${lanAddresses[0] ?? 'localhost'}:9158`);

  const { token, poolExists, hasLocalFolderSource } = await host.start(operator);
  assert.match(token, /^[\da-f]{48}$/);
  assert.deepEqual([poolExists, hasLocalFolderSource, host.getOwnerContext().userId], [true, true, operator]);
  // Group and others have no rights to the file that holds the key.
  assert.equal(statSync(host.settingsPath).mode & 0o077, 0);
  // Spaces around the key are trimmed away; a key that is one digit short, an empty one and a
  // missing one are refused.
  const tried = [token, ` ${token} `, token.slice(1), '', undefined];
  assert.deepEqual(
    tried.map((one) => host.isTokenValid(one)),
    [true, true, false, false, false],
  );
  await host.stop();
  assert.equal(host.isTokenValid(token), false);
  assert.equal((await host.start(operator)).token, token);
  await host.stop();
  // A new key is made while the pool is off, and the status shows none until the next start.
  assert.equal((await host.rotateToken()).token, '');
  const renewed = await host.start();
  assert.deepEqual([host.isTokenValid(token), host.isTokenValid(renewed.token)], [false, true]);

  // Settings that can't be read count as switched off, so even the newest key stops working.
  writeFileSync(host.settingsPath, '{ broken');
  assert.deepEqual([(await host.getStatus()).enabled, host.isTokenValid(renewed.token)], [false, false]);
});

test('its owner has it as one source, wherever it moves, beside those that he made himself', async () => {
  const [own, next] = [join(home, 'Own'), join(home, 'Next')];
  // The operator already has this folder as a source. Choosing it for the pool must neither add a
  // second one nor rename his.
  sources.addConnection(operator, null, 'Clips', own, { sourceType: 'local_folder' });
  await host.setPoolPath(own, operator);
  assert.deepEqual([namesOf(operator), existsSync(own)], [[['Clips', own]], true]);
  // Two moves in a row show that the pool's own source follows along instead of piling up, and
  // that "Clips" stays behind untouched.
  for (const folder of [next, join(home, 'Last')]) {
    await host.setPoolPath(folder, operator);
    assert.deepEqual(namesOf(operator).sort(), [
      ['Clips', own],
      ['Torva Media Pool', folder],
    ]);
  }
  await host.start(operator);
  const second = users.create({ email: 'second@example.com' }).id;
  // Asking for the status as another user is enough to take the pool over, and because it is
  // running, that user gets the source at once.
  assert.equal((await host.getStatus(second)).hasLocalFolderSource, true);
  assert.deepEqual(
    [host.getOwnerContext().userId, namesOf(second)],
    [second, [['Torva Media Pool', join(home, 'Last')]]],
  );
});

test('a start that fails shares nothing', async () => {
  // The pool's source name is taken by a different address, so the source can't be created and the
  // start must fail before anything is saved.
  sources.addConnection(operator, null, 'Torva Media Pool', 'http://10.0.0.5');
  await assert.rejects(host.start(operator), /already exists/);
  assert.equal((await host.getStatus()).enabled, false);
});
