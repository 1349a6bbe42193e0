import assert from 'node:assert/strict';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { load } from 'js-yaml';
import type { InboxItem, ThreadMessage } from '../app/shared/mail/inbox.ts';
import { openSecondConnection } from '../app/src/database/openSecondConnection.ts';
import { ask as askAt, registerAccount, signInAdmin, WITH_ADMIN } from './support/accounts.ts';
import { type MailServerStandIn, startMailServer } from './support/devices/mailServer.ts';
import { startTestServer, type TestServer } from './support/startTestServer.ts';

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

const ROOT = '/api/admin/mail';
/**
 * The first space becomes the prefix, so 'POST accounts' is sent as 'POST
 * /api/admin/mail/accounts'. The default for the headers is read at each call, which is why calls
 * after a restart use the new sign-in.
 */
const ask = (route: string, body?: object, headers = admin) =>
  askAt(server.url, route.replace(' ', ` ${ROOT}/`), headers, body);

test('nobody but administrators gets anything from the mail desk', async () => {
  const { headers } = await registerAccount(server.url, 'ann@example.com');
  const document = load(readFileSync(new URL('../app/swagger.yaml', import.meta.url), 'utf8')) as { paths: object };
  // The routes come from the API description, so one that is added there under this prefix is
  // tested without a change here.
  const described = Object.entries(document.paths).filter(([path]) => path.startsWith(ROOT));
  // A path may list shared parameters beside its operations; they are taken out because the
  // remaining keys are used as HTTP methods.
  for (const [path, { parameters, ...operations }] of described) {
    for (const method of Object.keys(operations)) {
      // Placeholders are filled with 1, as in '/inbox/contact/{id}' to '/inbox/contact/1'. Whether
      // such a record exists must not matter: the refusal has to come first.
      const route = `${method.toUpperCase()} ${path.replace(/\{\w+\}/g, '1')}`;
      assert.deepEqual(await askAt(server.url, route, {}), [401, { error: 'Authentication required' }], route);
      assert.deepEqual(await askAt(server.url, route, headers), [403, { error: 'Admin access required' }], route);
    }
  }
});

test('a message is answered and its thread goes on, also after a restart with another key', async () => {
  const { email, password, smtpPort, imapPort } = provider;
  const smtp = { smtpHost: '127.0.0.1', smtpPort, smtpPassword: password };
  const imap = { imapHost: '127.0.0.1', imapPort, imapSecure: false, imapPassword: password };
  const [created, { account }] = await ask('POST accounts', { email, displayName: 'Harbour News', ...smtp, ...imap });
  assert.equal(created, 201);
  const taken = { error: 'A sender account with this email address already exists' };
  // The same address in capitals must count as taken, so the comparison can't depend on case.
  assert.deepEqual(await ask('POST accounts', { email: email.toUpperCase(), ...smtp }), [400, taken]);

  const data = join(server.folder, 'dist/app');
  const db = openSecondConnection(join(data, 'database.sqlite'));
  // Written straight into the database of the running server. The calls below count on this row
  // having id 1.
  db.prepare("INSERT INTO contacts (name, email, message) VALUES ('Ann', 'ann@example.com', 'Does it key?')").run();
  db.close();
  const answerAnn = (text: string) => ask('POST inbox/contact/1/reply', { text, accountId: account.id });
  assert.equal((await answerAnn('It does.'))[0], 200);
  // The reply names the id of the first message sent, which is what ties it to the thread of the
  // contact message.
  await provider.deliver({ from: 'ann@example.com', text: 'Great!', inReplyTo: provider.sent[0]!.messageId });
  assert.equal((await ask('POST sync'))[1].synced, 1);

  const keyFile = join(data, 'database.sqlite.mail-key');
  // Kept now, because the variable will point to another server after the restart, and the output
  // of both is searched below.
  const log = server.output();
  await server.kill();
  const key = { MAIL_CREDENTIALS_KEY: 'another secret of thirty-two letters' };
  // The first server ran without a key in its environment and left one in this file. Handing it
  // over as the previous key lets the new server still read the stored password, without which the
  // next answer couldn't be sent.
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
  // Sorted, so that the order of the inbox isn't part of what is tested.
  assert.deepEqual(items.map(({ sourceType, replyCount }: InboxItem) => [sourceType, replyCount]).toSorted(), [
    ['contact', 2],
    ['email', 2],
  ]);
  assert.deepEqual(await ask('GET inbox/contact/9'), [404, { error: 'Contact message not found' }]);

  const answers = JSON.stringify([account, await ask('GET accounts')]);
  // Matches the key file and whatever else the database keeps beside it under the same beginning.
  const files = readdirSync(data).filter((name) => name.startsWith('database.sqlite'));
  // Latin-1 gives every byte a character, so a binary file can be searched for the password like
  // text.
  const texts = [answers, log, server.output(), ...files.map((name) => readFileSync(join(data, name), 'latin1'))];
  // Without this the search below could pass for having had too few files to look at.
  assert.ok(files.length > 1);
  for (const text of texts) assert.ok(!text.includes(password));
});

test('a key that can’t be used closes the mail desk, not the page for people and teams', async () => {
  await server.kill();
  server = await startTestServer({ folder: server.folder, env: { ...WITH_ADMIN, MAIL_CREDENTIALS_KEY: 'short' } });
  admin = await signInAdmin(server.url);
  const [status, { error }] = await ask('GET accounts');
  assert.deepEqual([status, /MAIL_CREDENTIALS_KEY/.test(error)], [400, true]);
  // The admin page is asked for with the same headers, to show that the bad key stops the mail
  // routes while the page still answers.
  const page = await fetch(`${server.url}/admin`, { headers: admin });
  assert.deepEqual([page.status, (await page.text()).includes('Teams')], [200, true]);
});
