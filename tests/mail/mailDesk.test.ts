/*
 * Checks the mail desk's HTTP interface and what it leaves on disk: a contact message is answered,
 * a mail comes back into its thread, and the stored sender survives a change of key. Both tests
 * share one server folder and run in order, since the second builds on the sender account of the
 * first. They write some rows straight into the database, and reach the server again after each
 * kill by replacing `server` and `admin`.
 */
import assert from 'node:assert/strict';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { InboxItem, ThreadMessage } from '../../app/shared/mail/inbox.ts';
import { ask as askAt, signInAdmin, WITH_ADMIN } from '../support/accounts.ts';
import { databaseOf } from '../support/databaseOf.ts';
import { type MailServerStandIn, senderAt, startMailServer } from '../support/devices/mailServer.ts';
import { startTestServer, type TestServer } from '../support/startTestServer.ts';

let provider: MailServerStandIn;
let server: TestServer;
let admin: Record<string, string>;
before(async () => {
  provider = await startMailServer();
  server = await startTestServer({ env: WITH_ADMIN });
  admin = await signInAdmin(server.url);
});
after(async () => {
  provider.close();
  await server.stop();
});

const ask = (route: string, body?: object) => askAt(server.url, route.replace(' ', ' /api/admin/mail/'), admin, body);

test('a message is answered and its thread goes on, also after a restart with another key', async () => {
  const sender = senderAt(provider);
  const [created, { account }] = await ask('POST accounts', sender);
  assert.equal(created, 201);
  const taken = { error: 'A sender account with this email address already exists' };
  // Addresses are compared without regard to case, so the capitalised form is the same account.
  assert.deepEqual(await ask('POST accounts', { ...sender, email: sender.email.toUpperCase() }), [400, taken]);

  const data = join(server.folder, 'dist/app');
  const db = databaseOf(server);
  db.prepare("INSERT INTO contacts (name, email, message) VALUES ('Ann', 'ann@example.com', 'Does it key?')").run();
  db.close();
  // Contact 1 is the row inserted above, the first one in a fresh database.
  const answerAnn = (text: string) => ask('POST inbox/contact/1/reply', { text, accountId: account.id });
  assert.equal((await answerAnn('It does.'))[0], 200);
  // The reference to the sent mail's id is what ties this answer to the contact's thread.
  await provider.deliver({ from: 'ann@example.com', text: 'Great!', inReplyTo: provider.sent[0]!.messageId });
  assert.equal((await ask('POST sync'))[1].synced, 1);

  const keyFile = join(data, 'database.sqlite.mail-key');
  const log = server.output();
  await server.kill();
  const key = { MAIL_CREDENTIALS_KEY: 'another secret of thirty-two letters' };
  // The key the server made for itself is handed over as the previous one. The reply sent after
  // the restart shows that the password stored under it can still be read.
  const former = { MAIL_CREDENTIALS_KEY_PREVIOUS: readFileSync(keyFile, 'utf8') };
  server = await startTestServer({ folder: server.folder, env: { ...WITH_ADMIN, ...key, ...former } });
  admin = await signInAdmin(server.url);
  assert.equal((await answerAnn('Tell others.'))[0], 200);

  const [, thread] = await ask('GET inbox/contact/1');
  assert.equal(thread.message.body, 'Does it key?');
  assert.deepEqual(
    thread.replies.map(({ text }: ThreadMessage) => text.trim()),
    ['It does.', 'Great!', 'Tell others.'],
  );
  const [, { items }] = await ask('GET inbox');
  assert.deepEqual(items.map(({ sourceType, replyCount }: InboxItem) => [sourceType, replyCount]).toSorted(), [
    ['contact', 2],
    ['email', 2],
  ]);
  assert.deepEqual(await ask('GET inbox/contact/9'), [404, { error: 'Contact message not found' }]);

  const answers = JSON.stringify([account, await ask('GET accounts')]);
  const files = readdirSync(data).filter((name) => name.startsWith('database.sqlite'));
  // latin1 turns each byte into one character, so binary database files can be searched for the
  // password like the logs and answers.
  const texts = [answers, log, server.output(), ...files.map((name) => readFileSync(join(data, name), 'latin1'))];
  assert.ok(files.length > 1);
  for (const text of texts) assert.ok(!text.includes(provider.password));
});

test('a key that can’t be used closes the mail desk, not the page for people and teams, nor the way out of broadcasts', async () => {
  await server.kill();
  const db = databaseOf(server);
  // The account comes from the test before, and campaign id 1 holds because no campaign was made
  // until now.
  db.exec(`
    INSERT INTO mail_campaigns (account_id, name, subject, html_body) SELECT id, 'News', 'News', '' FROM mail_accounts;
    INSERT INTO mail_campaign_recipients (campaign_id, email, unsubscribe_token) VALUES (1, 'ann@example.com', 'ann')`);
  server = await startTestServer({ folder: server.folder, env: { ...WITH_ADMIN, MAIL_CREDENTIALS_KEY: 'short' } });
  admin = await signInAdmin(server.url);
  const [status, { error }] = await ask('GET accounts');
  assert.deepEqual([status, /MAIL_CREDENTIALS_KEY/.test(error)], [400, true]);
  const page = await fetch(`${server.url}/admin`, { headers: admin });
  assert.deepEqual([page.status, (await page.text()).includes('Teams')], [200, true]);
  // The way out needs neither a session nor the mail key, so it must work while the desk itself
  // answers 400.
  const left = await fetch(`${server.url}/mail/unsubscribe?token=ann`, { method: 'POST' });
  assert.equal(left.status, 200);
  assert.deepEqual(db.prepare('SELECT email FROM mail_suppressions').pluck().all(), ['ann@example.com']);
  db.close();
});
