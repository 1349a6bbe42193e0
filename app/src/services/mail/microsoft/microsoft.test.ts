import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { after, before, beforeEach, test } from 'node:test';
import { createTransport } from 'nodemailer';
import { SMTPServer } from 'smtp-server';
import { openTestDesk, type TestDesk } from '../../../../../tests/support/openTestDesk.ts';
import { MicrosoftMailOAuth } from './MicrosoftMailOAuth.ts';

const EMAIL = 'desk@outlook.example';
const ADMIN = 1;
const SETTINGS = {
  MICROSOFT_MAIL_CLIENT_ID: 'torva',
  MICROSOFT_MAIL_CLIENT_SECRET: 'client-secret',
  PUBLIC_BASE_URL: 'https://torva.test/site',
};

/** What Microsoft is asked for, and what it answers: a new token each time, the only one that is valid from then on. */
const microsoft = {
  grants: [] as Record<string, string>[],
  lasts: 3600 as unknown,
  status: 200,
  // Runs after the new tokens are made and before they are handed over, so a test can change
  // something while a refresh is under way.
  meanwhile: async () => {},
  // The number is the count of grants. An extra entry pushed to `grants` therefore ends the token
  // that is out: after one grant `access-1` is valid, after a push only `access-2`, which nobody
  // was given.
  get accessToken() {
    return `access-${this.grants.length}`;
  },
  // It names `microsoft` instead of `this`, because it is passed on as a bare function and would
  // lose its object.
  async fetch(_url: unknown, init?: RequestInit) {
    microsoft.grants.push(Object.fromEntries(init!.body as URLSearchParams));
    const tokens = { access_token: microsoft.accessToken, refresh_token: `refresh-${microsoft.grants.length}` };
    await microsoft.meanwhile();
    return Response.json({ ...tokens, expires_in: microsoft.lasts }, { status: microsoft.status });
  },
};

/** Outlook.com's mail server. */
const outlook = new SMTPServer({
  authMethods: ['XOAUTH2'],
  allowInsecureAuth: true,
  hideSTARTTLS: true,
  logger: false,
  onAuth({ username, accessToken }, _session, done) {
    if (username === EMAIL && accessToken === microsoft.accessToken) done(null, { user: EMAIL });
    else done(null, { data: { status: '401', schemes: 'bearer mac' } } as never);
  },
  onData(stream, _session, done) {
    // The mail has to be read to its end, or `end` never comes and the client waits for its
    // answer.
    stream.on('end', done).resume();
  },
});

const oauth = new MicrosoftMailOAuth(SETTINGS, microsoft.fetch as typeof fetch);
let desk: TestDesk;
before(async () => {
  // Port 0 lets the system pick a free one, which can be read only once the server listens.
  await once(outlook.listen(0, '127.0.0.1'), 'listening');
  const { port } = outlook.server.address() as AddressInfo;
  const here = { host: '127.0.0.1', port, requireTLS: false, ignoreTLS: true };
  desk = await openTestDesk({
    microsoft: oauth,
    // `here` comes last, so it replaces the host, the port and the demand for TLS in the settings.
    // Otherwise the tests would call on the real mail server.
    transportFactory: (settings) => createTransport({ ...settings, ...here }),
  });
  desk.db.exec("INSERT INTO users (id, email, render_token) VALUES (1, 'admin@example.com', 'a')");
});
beforeEach(() => {
  desk.db.exec('DELETE FROM mail_campaigns; DELETE FROM mail_accounts');
  // A fresh `grants` array also starts the numbering again, so the first token of each test is
  // `access-1`.
  Object.assign(microsoft, { grants: [], lasts: 3600, status: 200, meanwhile: async () => {} });
});
after(() => {
  outlook.close();
  desk.close();
});

/**
 * The address goes in with spaces and in capitals, yet the tests expect the sender to have it as
 * in `EMAIL`.
 */
const begin = () => desk.mail.beginMicrosoft(` ${EMAIL.toUpperCase()} `, ADMIN).pending;
function connect(answer: object = {}, adminId = ADMIN) {
  const pending = begin();
  // `answer` is spread last, so a test can replace the code or the state, or add an error.
  return desk.mail.connectMicrosoft(pending, { code: 'from Microsoft', state: pending.state, ...answer }, adminId);
}
const send = () => desk.mail.sendCampaign({ subject: 'Hi', html: 'Hi', recipients: ['ann@example.com'] });

test('the owner of a mailbox is asked at Microsoft, and comes back to the website', () => {
  const { url, pending } = desk.mail.beginMicrosoft(EMAIL, ADMIN);
  const asked = new URL(url).searchParams;
  // Only the origin of `PUBLIC_BASE_URL` is used: its path `/site` doesn't appear in the callback.
  assert.equal(asked.get('redirect_uri'), 'https://torva.test/api/admin/mail/microsoft/callback');
  assert.equal(asked.get('login_hint'), EMAIL);
  // The link carries the SHA-256 hash of the verifier. The verifier itself has to stay out of it,
  // since it later proves who began.
  assert.equal(asked.get('code_challenge'), createHash('sha256').update(pending.verifier).digest('base64url'));
  assert.ok(!url.includes(pending.verifier) && !url.includes('client-secret'));

  const incomplete = [{ PUBLIC_BASE_URL: 'http://torva.test' }, { MICROSOFT_MAIL_CLIENT_SECRET: '' }];
  // One unusable setting is enough to turn the service off, and `begin` then throws instead of
  // giving a link.
  for (const missing of incomplete) {
    const disabled = new MicrosoftMailOAuth({ ...SETTINGS, ...missing });
    assert.equal(disabled.enabled, false);
    assert.throws(() => disabled.begin(EMAIL, ADMIN), { message: 'Microsoft mail is not configured' });
  }
});

test('a mailbox is a sender once it has proved that it can send, and its secrets stay here', async () => {
  const sender = await connect();
  assert.deepEqual([sender.email, sender.microsoft, sender.status, sender.isEnabled], [EMAIL, true, 'ready', true]);
  assert.equal((await send()).status, 'completed');
  // The one grant is the exchange of the code. Sending makes do with that token, as its 3600
  // seconds are well above the minute that `MicrosoftTokens` asks for.
  assert.equal(microsoft.grants.length, 1);
  const stored = JSON.stringify(desk.db.prepare('SELECT * FROM mail_microsoft_credentials').all());
  assert.ok(!`${stored}${JSON.stringify(sender)}`.includes('refresh-1'));

  desk.mail.disableAccount(sender.id);
  const again = await connect();
  // Connecting the same address again brings the disabled sender back under its old id, instead of
  // adding a second one.
  assert.deepEqual([again.id, again.isEnabled], [sender.id, true]);
  assert.throws(() => desk.mail.updateAccount(sender.id, {}), {
    message: 'Reconnect this sender from Connect Outlook',
  });
});

test('who comes back otherwise than he left, or cannot send, changes nothing', async () => {
  const invalid = 'Microsoft authorization was cancelled, expired, or invalid';
  await assert.rejects(connect({ error: 'access_denied' }), { message: invalid });
  await assert.rejects(connect({ state: 'forged' }), { message: invalid });
  await assert.rejects(connect({ code: ['a', 'b'] }), { message: invalid });
  await assert.rejects(connect({}, 2), { message: invalid });
  // An authorization that ends at this very moment already counts as expired.
  const late = { ...begin(), expiresAt: Date.now() };
  await assert.rejects(desk.mail.connectMicrosoft(late, { code: 'a', state: late.state }, ADMIN), { message: invalid });
  // All five were turned away before Microsoft was asked for a token.
  assert.equal(microsoft.grants.length, 0);

  microsoft.status = 400;
  await assert.rejects(connect(), { message: 'Microsoft rejected mail authorization; reconnect the sender' });
  // The lifetime has to be a number; the same digits as text are refused.
  Object.assign(microsoft, { status: 200, lasts: '3600' });
  await assert.rejects(connect(), { message: 'Microsoft did not return usable sender credentials' });
  microsoft.lasts = 3600;
  // Counts one more grant while the answer is on its way. The token that arrives is then one
  // number behind the one that the mail server accepts.
  const revoked = async () => void microsoft.grants.push({});
  microsoft.meanwhile = revoked;
  await assert.rejects(connect(), { message: 'Microsoft could not verify SMTP access for this mailbox' });
  microsoft.meanwhile = async () => {};
  assert.deepEqual(desk.mail.listAccounts(), []);

  desk.addSender({ email: EMAIL });
  await assert.rejects(connect(), { message: 'This address already exists as a password-based sender' });
  assert.equal(desk.mail.listAccounts()[0]!.microsoft, false);
});

test('a token that has ended, or that the mail server refuses, is renewed once for all who need it', async () => {
  // 59 seconds are less than the minute that a kept token must still last, so the next use has to
  // refresh it.
  microsoft.lasts = 59;
  await connect();
  microsoft.lasts = 3600;
  const sent = await Promise.all([send(), send()]);
  assert.deepEqual(
    sent.map(({ status }) => status),
    ['completed', 'completed'],
  );
  // The code exchange has no refresh token, hence `undefined`. A second refresh would show up as a
  // third entry.
  assert.deepEqual(
    microsoft.grants.map(({ refresh_token }) => refresh_token),
    [undefined, 'refresh-1'],
  );

  // The server now wants `access-3`, while `access-2` is kept and looks good for an hour. Only the
  // refusal leads to a renewal, which uses `refresh-2`.
  microsoft.grants.push({}); // Microsoft has taken it back
  assert.equal((await send()).status, 'completed');
  assert.equal(microsoft.grants.at(-1)!.refresh_token, 'refresh-2');
});

test('a refresh that ends after the sender was connected anew leaves the new credential alone', async () => {
  microsoft.lasts = 59;
  const { id } = await connect();
  const reconnect = "UPDATE mail_microsoft_credentials SET refresh_token_encrypted = 'the newer one'";
  // Overwrites the credential during the refresh, so the stored value is no longer the one that
  // the refresh began with, and the replacement is refused.
  microsoft.meanwhile = async () => void desk.db.exec(reconnect);
  await assert.rejects(desk.mail.testAccount(id), /Microsoft sender changed; retry the operation/);
  const [stored] = desk.db.prepare('SELECT refresh_token_encrypted FROM mail_microsoft_credentials').pluck().all();
  assert.equal(stored, 'the newer one');
});
