/*
 * Tests senders that sign in with passwords, through the same desk calls that create, change,
 * disable and test them. One desk serves all tests, and its accounts are deleted before each, so
 * every test begins without a default. The connection tests talk to local servers, some of which
 * are made to repeat what they were sent.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { after, before, beforeEach, test } from 'node:test';
import { openTestDesk, type TestDesk } from '../../../../../tests/support/openTestDesk.ts';
import type { SenderEntry } from '../../../../shared/mail/senders.ts';

let desk: TestDesk;
before(async () => {
  desk = await openTestDesk();
});
beforeEach(() => desk.db.exec('DELETE FROM mail_accounts'));
after(() => desk.close());

/**
 * Keeps the order of the list, which the tests expect to begin with the default.
 */
const defaults = () => desk.mail.listAccounts().map(({ email, isDefault }) => [email, isDefault]);

test('what an administrator leaves out is filled in, and what cannot be is asked for', () => {
  const entry = { email: ' News@Example.com ', smtpHost: 'smtp.example.com', smtpPassword: ' pass ' };
  const sender = desk.mail.createAccount(entry);
  // The id and the times differ from run to run, so they are blanked on both sides.
  assert.deepEqual(
    {
      ...sender,
      id: 0,
      createdAt: '',
      updatedAt: '',
    },
    {
      id: 0,
      name: 'news@example.com',
      email: 'news@example.com',
      displayName: 'news@example.com',
      replyTo: '',
      smtpHost: 'smtp.example.com',
      smtpPort: 587,
      smtpSecure: false,
      smtpUser: 'news@example.com',
      imapHost: '',
      imapPort: 993,
      imapSecure: true,
      imapUser: 'news@example.com',
      imapMailbox: 'INBOX',
      hasSmtpPassword: true,
      hasImapPassword: false,
      microsoft: false,
      isDefault: true,
      isActive: true,
      isEnabled: true,
      status: 'configured',
      lastTestedAt: null,
      lastSyncAt: null,
      lastSyncError: null,
      createdAt: '',
      updatedAt: '',
    },
  );
  const refused: [SenderEntry, string][] = [
    [{ email: 'nobody' }, 'Sender email is invalid'],
    [{ email: `${'a'.repeat(250)}@b.cc` }, 'Sender email is invalid'],
    [{ replyTo: 'nobody' }, 'Reply-to email is invalid'],
    [{ smtpHost: ' ' }, 'SMTP host is required'],
    [{ smtpPassword: '' }, 'SMTP password is required'],
    [{ email: 'NEWS@example.com' }, 'UNIQUE constraint failed: mail_accounts.email'],
  ];
  for (const [wrong, message] of refused) {
    // All of them ask to be the default. The duplicate fails only at the insert, after the old
    // default was cleared, so the check after the loop also shows that this was undone.
    assert.throws(() => desk.mail.createAccount({ ...entry, email: 'b@example.com', isDefault: true, ...wrong }), {
      message,
    });
  }
  assert.deepEqual(defaults(), [['news@example.com', true]]);
});

test('a change keeps what it does not name', () => {
  const { id } = desk.addSender({ name: 'Newsroom', replyTo: 'desk@example.com', smtpPort: '25' });
  const before = desk.mail.listAccounts()[0]!;
  // Reads the columns themselves, because an account only tells whether there is a password.
  const secrets = () =>
    desk.db.prepare('SELECT smtp_password_encrypted, imap_password_encrypted FROM mail_accounts').get();
  const stored = secrets();
  // An empty password, a port that isn't a number and an empty flag all count as no change.
  const after = desk.mail.updateAccount(id, { smtpPassword: '', smtpPort: 'none', isDefault: '' });
  assert.deepEqual({ ...after, updatedAt: before.updatedAt }, before);
  assert.deepEqual(secrets(), stored);

  // Text is different: `null` and an empty value do clear it. The IMAP password stays even without
  // its host.
  const changed = desk.mail.updateAccount(id, {
    displayName: 'Evening News',
    imapHost: null,
    replyTo: '',
    smtpSecure: 'on',
  });
  const { name, displayName, imapHost, replyTo, smtpSecure, hasImapPassword } = changed;
  assert.deepEqual(
    { name, displayName, imapHost, replyTo, smtpSecure, hasImapPassword },
    {
      name: 'Evening News',
      displayName: 'Evening News',
      imapHost: '',
      replyTo: '',
      smtpSecure: true,
      hasImapPassword: true,
    },
  );
  assert.throws(() => desk.mail.updateAccount(id, { smtpHost: '' }), {
    message: 'SMTP host and username are required',
  });
  assert.throws(() => desk.mail.updateAccount('x', {}), { message: 'Sender account not found' });
});

test('one sender in use is the default, and another takes over when it goes', () => {
  // The first and the third ask to be the default, and the later one gets it.
  const [first, second, third] = ['a@b.cc', 'b@b.cc', 'c@b.cc'].map((email) =>
    desk.addSender({ email, name: email, isDefault: email !== 'b@b.cc' }),
  );
  const states = () => desk.mail.listAccounts().map(({ id, isEnabled, isDefault }) => [id, isEnabled, isDefault]);
  assert.deepEqual(defaults(), [
    ['c@b.cc', true],
    ['a@b.cc', false],
    ['b@b.cc', false],
  ]);
  // Whoever takes over from the third, only the second is left in use after the next line.
  desk.mail.disableAccount(third!.id);
  desk.mail.disableAccount(first!.id);
  assert.deepEqual(states(), [
    [second!.id, true, true],
    [first!.id, false, false],
    [third!.id, false, false],
  ]);
  // Back in use and made the default in one change, it takes the place of the second.
  desk.mail.updateAccount(third!.id, { isEnabled: true, isDefault: true });
  assert.deepEqual(defaults()[0], ['c@b.cc', true]);
});

test('a test signs in to both servers, and the sender keeps what they said', async () => {
  const { id } = desk.addSender();
  const test = () => desk.mail.testAccount(id);
  const state = () => {
    const { status, lastSyncError } = desk.mail.listAccounts()[0]!;
    return [status, lastSyncError];
  };
  assert.deepEqual(await test(), { smtp: { ok: true }, imap: { ok: true, skipped: false } });
  assert.deepEqual(state(), ['ready', null]);

  // SMTP still signs in, yet a failure of IMAP alone makes the whole test fail.
  desk.mail.updateAccount(id, { imapPassword: 'wrong' });
  await assert.rejects(test, /^ServiceError: Connection test failed: .*(credentials|login|authenticat)/i);
  assert.equal(state()[0], 'error');
  // Asks for TLS from the first byte on a port that begins in plain text.
  desk.mail.updateAccount(id, { imapSecure: true });
  await assert.rejects(test, /: This port of the mail server does not begin with TLS$/);
  // Without an IMAP host that half is skipped, so the error can only come from SMTP.
  desk.mail.updateAccount(id, { imapHost: '', smtpPassword: 'wrong' });
  await assert.rejects(test, /^ServiceError: Connection test failed: Invalid login: .*Wrong user name or password/);
  assert.match(state()[1]!, /Wrong user name or password/);

  desk.mail.updateAccount(id, { smtpPassword: desk.server.password });
  assert.deepEqual(await test(), { smtp: { ok: true }, imap: { ok: false, skipped: true } });
  // The test that went well has cleared the error of the one before.
  assert.deepEqual(state(), ['ready', null]);
  desk.mail.disableAccount(id);
  await assert.rejects(test, { message: 'Sender account not found' });
});

test('a server that repeats what it refuses tells nobody the password', async (t) => {
  // Starts a server that greets and then answers whatever it gets with what `refuse` makes of it.
  // It returns the port that the system picked.
  const parrot = async (greeting: string, refuse: (line: string) => string) => {
    const server = createServer((client) => {
      client.on('error', () => {});
      client.write(`${greeting}\r\n`);
      client.on('data', (line) => client.write(`${refuse(line.toString().trim())}\r\n`));
    }).listen(0, '127.0.0.1');
    t.after(() => server.close());
    await once(server, 'listening');
    return (server.address() as AddressInfo).port;
  };
  // EHLO has to be answered properly and offer a login, or the client would never send the
  // password that is to be repeated.
  const smtpPort = await parrot('220', (line) => (line.startsWith('EHLO') ? '250 AUTH PLAIN' : `535 What is ${line}?`));
  // An IMAP answer begins with the tag of its command, the first word of the line; without it the
  // client couldn't match the two.
  const imapPort = await parrot('* OK', (line) => `${line.split(' ')[0]} NO What is ${line}?`);
  const password = 'ferry at noon';
  // Each round replaces one of the two servers.
  for (const entry of [
    { imapPort, imapPassword: password },
    { smtpPort, smtpPassword: password },
  ]) {
    const { id } = desk.addSender(entry);
    await assert.rejects(desk.mail.testAccount(id), ({ message }: Error) => {
      // The dots show that something was masked. AUTH PLAIN sends the password in base64, so that
      // form has to be covered as well as the plain one.
      assert.match(message, /What is .*•••/);
      assert.ok(!message.includes(password));
      return true;
    });
    desk.db.exec('DELETE FROM mail_accounts');
  }
});
