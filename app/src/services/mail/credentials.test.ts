/*
 * Checks where the credential secrets come from and that MailVault can still read passwords after
 * a change of key. The tests steer resolveCredentialSecrets through environment variables, which
 * are cleared after each test, and share one temporary folder that is removed at the end.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, afterEach, test } from 'node:test';
import { resolveCredentialSecrets } from './credentialSecrets.ts';
import { MailVault } from './MailVault.ts';

const folder = mkdtempSync(join(tmpdir(), 'torva-mail-key-'));
after(() => rmSync(folder, { recursive: true }));

const SETTINGS = ['MAIL_CREDENTIALS_KEY', 'MAIL_CREDENTIALS_KEY_FILE', 'MAIL_CREDENTIALS_KEY_PREVIOUS'];
afterEach(() => {
  // Deleted, because process.env would turn an assigned undefined into the text 'undefined'.
  for (const name of SETTINGS) delete process.env[name];
});

/**
 * Padded to exactly 32 characters, the shortest length that is accepted.
 */
const [former, current] = ['former', 'current'].map((word) => word.padEnd(32, '-')) as [string, string];

test('without a key of its own the desk draws one, and finds it again', (t) => {
  const warned = t.mock.method(console, 'warn', () => {});
  // Neither new nor folder exists yet, so drawing the key has to create them as well.
  const path = join(folder, 'new/folder/desk.mail-key');
  process.env.MAIL_CREDENTIALS_KEY_FILE = path;
  const [drawn] = resolveCredentialSecrets();
  assert.match(drawn!, /^[\w-]{64}$/);
  assert.equal(readFileSync(path, 'utf8'), drawn);
  // The mask leaves only the permission bits: the owner may read and write, nobody else anything.
  // Windows has no such bits.
  if (process.platform !== 'win32') assert.equal(statSync(path).mode & 0o777, 0o600);
  assert.deepEqual(resolveCredentialSecrets(), [drawn]);
  // Two calls but one warning: the second found the file and drew nothing.
  const said = warned.mock.calls.map(({ arguments: [line] }) => line);
  assert.deepEqual(said, [`[Mail] Generated a persistent credential key at ${path}. Back it up with the database.`]);

  // The line break that an editor leaves at the end must not become part of the key.
  writeFileSync(path, `${current}\n`);
  assert.deepEqual(resolveCredentialSecrets(), [current]);
  writeFileSync(path, 'short');
  assert.throws(() => resolveCredentialSecrets(), /Stored mail credential key is invalid/);
});

test('a key that is short, or stands in the README, is refused', () => {
  const readme = readFileSync(new URL('../../../../README.md', import.meta.url), 'utf8');
  // Taken from the README itself, so the test fails if the example there and the refused constant
  // drift apart.
  const example = /MAIL_CREDENTIALS_KEY=(\S+?)[`\s]/.exec(readme)?.[1];
  assert.ok(example && example.length >= 32);
  // 31 characters is one below the limit; the example is long enough and is refused only for being
  // known.
  for (const refused of ['x'.repeat(31), example]) {
    process.env.MAIL_CREDENTIALS_KEY = refused;
    assert.throws(() => resolveCredentialSecrets(), /must be a unique secret of at least 32 characters/);
  }
});

test('passwords are read after the key has changed, for as long as the former one is named', () => {
  const written = new MailVault([former]).encrypt('pässword')!;
  // The last part has 12 characters because 'pässword' takes 9 bytes in UTF-8, ä being two of
  // them, and base64url writes 3 bytes as 4 characters.
  assert.match(written, /^v1\.[\w-]{16}\.[\w-]{22}\.[\w-]{12}$/);
  // The same password under the same key must not give the same result twice.
  assert.notEqual(new MailVault([former]).encrypt('pässword'), written);

  process.env.MAIL_CREDENTIALS_KEY = current;
  // Of these three, the first is too short, the second stays once its spaces are trimmed, and the
  // third is the current key again.
  process.env.MAIL_CREDENTIALS_KEY_PREVIOUS = `too short, ${former} ,${current}`;
  const secrets = resolveCredentialSecrets();
  assert.deepEqual(secrets, [current, former]);
  assert.equal(new MailVault(secrets).decrypt(written), 'pässword');
  assert.throws(() => new MailVault([current]).decrypt(written), /check MAIL_CREDENTIALS_KEY_PREVIOUS/);
  // One has an unknown version, the other three parts in place of four.
  for (const foreign of [written.replace('v1', 'v2'), 'v1.a.b']) {
    assert.throws(() => new MailVault(secrets).decrypt(foreign), /^ServiceError: .* could not be decrypted$/);
  }
});
