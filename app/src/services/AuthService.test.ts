/*
 * Runs AuthService against a test database with real hashing and real tokens: registering, signing
 * in, session tokens, password changes and recovery codes. One database, repository and service
 * serve all tests, so accounts stay from one test to the next, and each test uses addresses of its
 * own. Several tests start calls together with Promise.allSettled, to show that the checks made
 * after hashing let only one of them through.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import jwt from 'jsonwebtoken';
import { openTestDatabase } from '../../../tests/support/testDatabase.ts';
import { config } from '../config/index.ts';
import { UserRepository } from '../repositories/UserRepository.ts';
import { hashPassword } from '../utils/secrets/passwords.ts';
import { AuthService } from './AuthService.ts';

const { database, cleanUp } = openTestDatabase();
after(cleanUp);
const users = new UserRepository(database);
const auth = new AuthService(users);

test('registers an account that can sign in with its password, however it writes its address', async () => {
  const registered = await auth.register('Ann@Example.com', 'secret', 'Ann');
  const { token, user } = await auth.login('Ann@Example.com', 'secret');
  // Read after the sign-in, which sets last_login; a record from before would differ from the one
  // verifyToken reads.
  const account = users.findById(registered.id)!;

  assert.match(user.render_token, /^[0-9a-f]{32}$/);
  assert.deepEqual(auth.verifyToken(token), account);
  assert.ok(account.last_login);

  users.create({ email: 'oauth@example.com' });
  // A wrong capital in the password, an unknown address and an account without a password all get
  // the same message, so the answer doesn't tell which addresses exist.
  for (const [email, password] of [
    ['Ann@Example.com', 'Secret'],
    ['nobody@example.com', 'secret'],
    ['oauth@example.com', ''],
  ] as const) {
    await assert.rejects(auth.login(email, password), { message: 'Invalid credentials' });
  }

  // While only one account has this address, its capitals don't matter. Once a second differs in
  // capitals alone, the exact spelling decides, as the last two checks show.
  assert.equal((await auth.login('ann@example.com', 'secret')).user.id, registered.id);
  // Two could once register in different capitals.
  const { id } = users.create({ email: 'ann@example.com', password_hash: await hashPassword('of another') });
  assert.equal((await auth.login('ann@example.com', 'of another')).user.id, id);
  assert.equal((await auth.login('Ann@Example.com', 'secret')).user.id, registered.id);
});

test('knows who came first, also when the clock was set back since', () => {
  const [first, later] = ['first@example.com', 'later@example.com'].map((email) => users.create({ email }).id);
  // By created_at the later account would now come first; only an order by id still passes.
  database.getDb().prepare("UPDATE users SET created_at = '1970-01-01 00:00:00' WHERE id = ?").run(later);
  // Not an equality, since accounts of earlier tests are in the same database and may have lower
  // ids.
  assert.ok(users.findFirst()!.id <= first!);
});

test('registers an address once, also when two ask at the same time', async () => {
  // Both calls pass the first check before either has hashed its password. The check repeated
  // after hashing refuses the slower one, and as either may be slower, the statuses are sorted.
  const attempts = await Promise.allSettled([
    auth.register('twice@example.com', 'first'),
    auth.register('twice@example.com', 'second'),
  ]);
  assert.deepEqual(attempts.map(({ status }) => status).sort(), ['fulfilled', 'rejected']);
  const refused = attempts.find((attempt) => attempt.status === 'rejected');
  assert.equal(refused?.reason.message, 'Email already registered');
  // Invitations are sent to an address in small letters.
  const { id } = await auth.register('Ölaf@example.com', 'first');
  // Ö lies outside ASCII, so the comparison has to fold more than A to Z.
  assert.equal(users.findByAddress('ölaf@example.com')?.id, id);
  for (const other of ['TWICE@example.com', 'ölaf@example.com'])
    await assert.rejects(auth.register(other, 'second'), { message: 'Email already registered' });
});

test('takes no token that is forged, unsigned, expired or of a deleted account', () => {
  const { id } = users.create({ email: 'token@example.com' });
  const token = auth.generateToken({ id });
  assert.equal(auth.verifyToken(token)?.id, id);
  // In order: signed with another key, not signed at all, expired a second before it was issued, a
  // signature with one character too many, and no token at all.
  const refused = [
    jwt.sign({ id }, 'another secret'),
    jwt.sign({ id }, '', { algorithm: 'none' }),
    jwt.sign({ id }, config.jwt.secret, { expiresIn: -1 }),
    `${token}x`,
    'token',
  ];
  for (const forged of refused) assert.equal(auth.verifyToken(forged), null);
  // The token is still correctly signed and in date; it fails because its account can't be found.
  users.delete(id);
  assert.equal(auth.verifyToken(token), null);
});

test('a session opens no other account that has its number after a backup was put back', async () => {
  const { id } = await auth.register('before@example.com', 'secret');
  const { token } = await auth.login('before@example.com', 'secret');
  users.delete(id);
  // The new row takes the deleted account's id. The token also carries the address and
  // render_token of the old account, and these no longer match.
  database.getDb().prepare("INSERT INTO users (id, email) VALUES (?, 'since@example.com')").run(id);
  assert.equal(auth.verifyToken(token), null);
});

test('changes a password against the current one only', async () => {
  const { id } = await auth.register('change@example.com', 'old password');
  const { token } = await auth.login('change@example.com', 'old password');
  await assert.rejects(auth.changePassword(id, 'wrong', 'new'), { message: 'Current password is incorrect' });
  const { id: oauthOnly } = users.create({ email: 'social@example.com' });
  // Refused for having no stored password, before the empty one is compared with anything.
  await assert.rejects(auth.changePassword(oauthOnly, '', 'new'), {
    message: 'Cannot change password for OAuth-only accounts',
  });

  // Both calls start from the same stored hash. The first to store its new one changes it, and the
  // other finds the difference after hashing and is refused.
  const both = await Promise.allSettled([
    auth.changePassword(id, 'old password', 'new password'),
    auth.changePassword(id, 'old password', 'other password'),
  ]);
  assert.deepEqual(both.map(({ status }) => status).sort(), ['fulfilled', 'rejected']);
  await assert.rejects(auth.login('change@example.com', 'old password'));
  assert.ok(auth.verifyToken(token), 'a session outlives the change');
});

test('takes a recovery code once, for signing in or for a new password', async () => {
  const email = 'recover@example.com';
  const { id, recovery_code: first } = await auth.register(email, 'forgotten');
  const { code } = await auth.generateRecoveryCodeForUser(id);
  const invalid = { message: 'Invalid recovery code' };
  // The code from registering was replaced by the newer one, though it had never been used.
  await assert.rejects(auth.loginWithRecoveryCode(email, first), invalid);
  await assert.rejects(auth.loginWithRecoveryCode(email, code.toUpperCase()), invalid);

  // Several of these may match the code before one spends it, so the outcome rests on
  // markRecoveryCodeUsed succeeding only once.
  const attempts = await Promise.allSettled([
    auth.loginWithRecoveryCode(email, code),
    auth.resetPasswordWithRecoveryCode(email, code, 'by code'),
    auth.loginWithRecoveryCode(email, code),
  ]);
  assert.equal(attempts.filter(({ status }) => status === 'fulfilled').length, 1);

  const next = await auth.generateRecoveryCodeForUser(id);
  await auth.resetPasswordWithRecoveryCode(email, next.code, 'remembered');
  assert.equal((await auth.login(email, 'remembered')).user.id, id);
  await assert.rejects(auth.resetPasswordWithRecoveryCode(email, next.code, 'again'), invalid);
});

test('a password set anew with a recovery code ends the sessions from before', async () => {
  const email = 'stolen@example.com';
  const { id, recovery_code } = await auth.register(email, 'forgotten');
  const { token: stolen } = await auth.login(email, 'forgotten');
  // Keeps the account as it was before the reset, with the old session_round that the request for
  // a code is later measured by.
  const thief = auth.verifyToken(stolen)!;
  const ended: number[] = [];
  users.onSessionsEnded = (account) => ended.push(account);
  await auth.changePassword(id, 'forgotten', 'changed');
  assert.ok(auth.verifyToken(stolen));
  await auth.resetPasswordWithRecoveryCode(email, recovery_code, 'mine again');
  // The list has been filling since before changePassword, so a single id shows that only the
  // reset ended sessions.
  assert.deepEqual([auth.verifyToken(stolen), ended], [null, [id]]);
  // He may have asked for a code of his own a moment before.
  await assert.rejects(auth.generateRecoveryCodeForUser(id, thief), { statusCode: 401 });
  assert.equal(auth.verifyToken((await auth.login(email, 'mine again')).token)?.id, id);
});

test('lets recovery codes expire after the set hours, and never without a setting', async (t) => {
  const { id, recovery_code_expires_at } = await auth.register('expiry@example.com', 'forgotten');
  assert.equal(recovery_code_expires_at, '2999-12-31T23:59:59.000Z');

  config.auth.recoveryCodeTTLHours = 24;
  // The config object is shared by the whole process, so the setting is put back even when an
  // assertion fails.
  t.after(() => {
    config.auth.recoveryCodeTTLHours = 0;
  });
  // Only Date is mocked; real timers go on running.
  t.mock.timers.enable({ apis: ['Date'], now: Date.parse('2030-01-01T10:00:00Z') });
  const { code, expires_at } = await auth.generateRecoveryCodeForUser(id);
  assert.equal(expires_at, '2030-01-02T10:00:00.000Z');
  // One millisecond past the expiry is refused, while the exact instant still counts. The late
  // attempt comes first because a successful sign-in spends the code.
  t.mock.timers.setTime(Date.parse('2030-01-02T10:00:00.001Z'));
  await assert.rejects(auth.loginWithRecoveryCode('expiry@example.com', code), { message: 'Invalid recovery code' });
  t.mock.timers.setTime(Date.parse('2030-01-02T10:00:00Z'));
  assert.equal((await auth.loginWithRecoveryCode('expiry@example.com', code)).user.id, id);
});
