/*
 * Checks who counts as the operator of this computer, which local account he gets, and how the
 * session record lies on disk. The home folder is set up first and the tested modules come by
 * dynamic import, since static ones would load before it. The tests share one database and one
 * desktop session, which is cleared before each test.
 */
import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { networkInterfaces } from 'node:os';
import { join } from 'node:path';
import { after, beforeEach, test } from 'node:test';
import { ownHome } from '../../../tests/support/ownHome.ts';

const home = ownHome();
const FOLDER_OF_OLDER_VERSIONS = join(home, '.torva');
// Begins open to others, so that the 0700 which the last test finds on Linux must come from code
// that runs later.
mkdirSync(FOLDER_OF_OLDER_VERSIONS, { mode: 0o755 });
const { config } = await import('../config/index.ts');
const { openTestDatabase } = await import('../../../tests/support/testDatabase.ts');
const { clearDesktopSession, readDesktopSession, writeDesktopSession } = await import('../desktop/desktopSession.ts');
const { UserRepository } = await import('../repositories/UserRepository.ts');
const { findLocalOperator, isLocalOperator } = await import('./localOperator.ts');

const { database, cleanUp } = openTestDatabase();
const users = new UserRepository(database);
after(cleanUp);
beforeEach(clearDesktopSession);

const here = { peerAddress: '127.0.0.1', host: 'localhost:9156' };
const session = {
  user_id: 41,
  email: 'operator@example.com',
  name: 'Operator',
  render_token: 'a'.repeat(32),
  remote_cookie: 'token=hosted',
  signed_in_at: '2030-01-01T10:00:00.000Z',
};

test('knows the operator of this computer by every sign that a caller gives', () => {
  const own = Object.values(networkInterfaces())
    .flat()
    .find((entry) => entry?.family === 'IPv4' && !entry.internal)?.address;
  const cases: [string, Parameters<typeof isLocalOperator>[0], boolean][] = [
    ['a local program', here, true],
    ['IPv6', { peerAddress: '::1', host: '[::1]:9156' }, true],
    ['IPv4 on an IPv6 socket', { ...here, peerAddress: '::ffff:127.0.0.1' }, true],
    ['its own page', { ...here, origin: 'http://localhost:9156', secFetchSite: 'same-origin' }, true],
    ['another computer', { ...here, peerAddress: '198.51.100.7' }, false],
    ['another computer on an IPv6 socket', { ...here, peerAddress: '::ffff:198.51.100.7' }, false],
    ['a foreign name that points here', { ...here, host: 'studio.example:9156' }, false],
    ['a name that looks like loopback', { ...here, host: '127.0.0.1.example:9156' }, false],
    ['no Host', { peerAddress: '127.0.0.1' }, false],
    ['no address, its connection is gone', { host: 'localhost:9156' }, false],
    ['a page of another site', { ...here, origin: 'https://example.com' }, false],
    ['a page of another local server', { ...here, origin: 'http://localhost:3000' }, false],
    ['a sandboxed page', { ...here, origin: 'null' }, false],
    ['a picture in a page of another site', { ...here, secFetchSite: 'cross-site' }, false],
  ];
  if (own) cases.push(['its own network address', { peerAddress: own, host: `${own}:9156` }, true]);
  for (const [caller, signs, expected] of cases) assert.equal(isLocalOperator(signs), expected, caller);
});

test('gives the operator a local account that follows the desktop session', () => {
  assert.equal(findLocalOperator(here, users), null, 'nobody is signed in');
  const other = users.create({ email: 'other@example.com' });

  // The address is trimmed and lowercased before the lookup, and a missing name becomes what
  // stands before the @. The token belongs to another account by now: the operator takes it over,
  // and that account must get a fresh one.
  writeDesktopSession({ ...session, email: ' Operator@Example.com ', name: '', render_token: other.render_token });
  const operator = findLocalOperator(here, users)!;
  assert.equal(operator.email, 'operator@example.com');
  assert.equal(operator.name, 'operator');
  assert.equal(operator.render_token, other.render_token);
  assert.ok(operator.active_team_id);
  assert.match(users.findById(other.id)!.render_token, /^[0-9a-f]{32}$/);
  assert.notEqual(users.findById(other.id)!.render_token, other.render_token);

  writeDesktopSession(session);
  // Same address, so the same account. Its token has now changed twice, first to that of the other
  // account and then to the session's, and each change ends the access given before: hence round
  // 2.
  const renamed = { ...operator, name: 'Operator', render_token: session.render_token, session_round: 2 };
  assert.deepEqual(findLocalOperator(here, users), renamed);
  assert.equal(findLocalOperator({ ...here, peerAddress: '198.51.100.7' }, users), null);
});

test('keeps the data folder and the session record for their owner, the cookie only encrypted', () => {
  const file = join(config.paths.data, 'desktop-session.json');
  // Flipping every bit twice gives the byte back (0x74, 0x8b, 0x74), so one function serves both
  // ways and the encrypted bytes still differ from the plain ones.
  const flipped = (data: Buffer) => Buffer.from(data.map((byte) => byte ^ 0xff));
  const keyStore = {
    available: () => true,
    encrypt: (text: string) => flipped(Buffer.from(text)),
    decrypt: (data: Buffer) => flipped(data).toString(),
  };
  writeDesktopSession(session, keyStore);
  assert.deepEqual(readDesktopSession(keyStore), session);
  assert.equal(readDesktopSession()?.remote_cookie, '');
  assert.ok(!readFileSync(file, 'utf8').includes('hosted'));
  if (process.platform === 'linux') assert.equal(statSync(FOLDER_OF_OLDER_VERSIONS).mode & 0o777, 0o700);
  if (process.platform !== 'win32') assert.equal(statSync(file).mode & 0o777, 0o600);

  // Written without a key store the cookie is left out, so a key store at reading can't bring it
  // back.
  writeDesktopSession(session);
  assert.deepEqual(readDesktopSession(keyStore), { ...session, remote_cookie: '' });

  // A list, a cut-off text and a bare null: each must read as nobody signed in, without an error.
  for (const broken of ['[]', '{"email"', 'null']) {
    writeFileSync(file, broken);
    assert.equal(readDesktopSession(), null, broken);
  }
});
