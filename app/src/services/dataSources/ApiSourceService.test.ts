import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { openTestDatabase } from '../../../../tests/support/testDatabase.ts';
import { UserRepository } from '../../repositories/UserRepository.ts';
import { CredentialVault } from '../../utils/secrets/credentialVault.ts';
import { ApiSourceService } from './ApiSourceService.ts';

const folder = mkdtempSync(join(tmpdir(), 'torva-vault-'));
const { database, cleanUp } = openTestDatabase();
after(() => {
  cleanUp();
  rmSync(folder, { recursive: true });
});
const db = database.getDb();
const user = new UserRepository(database).create({ email: 'a@example.com' }).id;
const keyFile = join(folder, 'credentials.key');
const open = () => new ApiSourceService(db, new CredentialVault(keyFile));
const storedKey = (id: number) => db.prepare('SELECT auth FROM api_sources WHERE id = ?').pluck().get(id) as string;

test('keys lie encrypted, older clear ones too, and are read again after a restart', () => {
  const older = db
    .prepare("INSERT INTO api_sources (user_id, name, url, auth) VALUES (?, 'old', 'u', 'clear')")
    .run(user);
  const sources = open();
  const { id } = sources.addApiSource(user, ' Results ', ' https://example.com ', ' secret ');
  for (const [source, key] of [
    [id, 'secret'],
    [Number(older.lastInsertRowid), 'clear'],
  ] as const) {
    assert.ok(!storedKey(source).includes(key));
    assert.equal(open().keyOf(open().getApiSource(source)!), key);
  }
  if (process.platform !== 'win32') assert.equal(statSync(keyFile).mode & 0o777, 0o600);

  sources.updateApiSource(id, 'Results', 'https://example.com');
  assert.equal(sources.keyOf(sources.getApiSource(id)!), 'secret');
  sources.updateApiSource(id, 'Results', 'https://example.com', ' ');
  assert.equal(storedKey(id), null);
});

test('a damaged key or credential is an error, never a new key', () => {
  const vault = new CredentialVault(keyFile);
  const sealed = vault.seal('secret');
  const flipped = sealed.slice(0, -6) + (sealed.at(-6) === 'A' ? 'B' : 'A') + sealed.slice(-5);
  assert.throws(() => vault.open(flipped));
  const damaged = join(folder, 'damaged.key');
  writeFileSync(damaged, 'short');
  assert.throws(() => new CredentialVault(damaged).seal('x'), /damaged/);
});

test('sources have a name each, and presets that pages decide on', () => {
  const sources = open();
  assert.throws(() => sources.addApiSource(user, 'Results', 'x'), { statusCode: 409 });
  assert.throws(() => sources.addApiSource(user, ' ', 'x'), { statusCode: 400 });
  const { id } = sources.addApiSource(user, 'Prices', 'x');
  sources.updateApiSourceConfig(id, { f0: 'a.b' });
  const listed = sources.getApiSources(user);
  assert.deepEqual(
    listed.map(({ name }) => name),
    ['Prices', 'Results', 'old'],
  );
  assert.deepEqual(listed[0]?.config, { f0: 'a.b' });
  assert.ok(listed.every((source) => !('auth' in source)));
});
