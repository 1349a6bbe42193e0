/*
 * Tests the inbox from end to end: mail is delivered to a test server, synced into the database of
 * a test desk and read back as items, threads and complaints, while answers go out to the same
 * server and are looked at there. Each test gets a new desk through `beforeEach`, and the helpers
 * work on that shared variable, so they can be called only while a test runs. Failures are brought
 * about by telling the server to refuse or withhold, by limiting the database or by replacing a
 * method for a while.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer, type Socket } from 'node:net';
import { afterEach, beforeEach, test } from 'node:test';
import type { SendMailOptions } from 'nodemailer';
import { startMailServer } from '../../../../../tests/support/devices/mailServer.ts';
import { openTestDesk, type TestDesk } from '../../../../../tests/support/openTestDesk.ts';
import type { ThreadMessage } from '../../../../shared/mail/inbox.ts';
import { parseStoredTime } from '../../../../shared/storedTime.ts';
import { portOf } from '../../../listening.ts';
import { ParserProcess } from '../../../parser/ParserProcess.ts';
import { refusal } from '../../../utils/errors.ts';

let desk: TestDesk;
beforeEach(async () => {
  desk = await openTestDesk();
});
afterEach(() => desk.close());

/**
 * Goes past the application and writes the row itself. SQLite may give the row id as a bigint,
 * hence `Number`.
 */
const addContact = (name: string, email: string, message: string) =>
  Number(
    desk.db.prepare('INSERT INTO contacts (name, email, message) VALUES (?, ?, ?)').run(name, email, message)
      .lastInsertRowid,
  );
/**
 * Whatever a test names replaces these defaults, as it is spread after them.
 */
const write = (mail: SendMailOptions) => desk.server.deliver({ from: 'ann@example.com', text: 'Hello', ...mail });
const items = () => [...desk.mail.getInbox()].flat();
const subjects = () => items().map(({ subject }) => subject);
/**
 * For syncs that must succeed for each mailbox; tests that expect a failure call `syncInbox`
 * themselves. A single mail that the server withholds doesn't count as a failure here, as
 * `takeAll` only notes it as missing.
 */
const synced = async () => {
  const { results, synced } = await desk.mail.syncInbox();
  assert.ok(
    results.every(({ ok }) => ok),
    JSON.stringify(results),
  );
  return synced;
};
const threadOf = (source: string, id: number) => [...desk.mail.getThread(source, id).thread];
/**
 * Leaves out ids and dates, which differ from run to run, and the line break that a mail's text
 * may end with.
 */
const told = ({ direction, fromName, text, status }: ThreadMessage) => [direction, fromName, text.trim(), status];

test('a message of the contact page is answered, and the visitor writes back into its thread', async () => {
  desk.addSender({ replyTo: 'desk@torva.test' });
  const contact = addContact('Ann', ' Ann@Example.com ', 'Does it key alpha?');
  const reply = await desk.mail.replyToInboxItem('contact', contact, { text: 'Yes,\n<always>.' });
  assert.deepEqual(told(reply), ['outbound', 'Harbour News', 'Yes,\n<always>.', 'sent']);

  const [sent] = desk.server.sent;
  assert.deepEqual(
    [sent!.from?.text, [sent!.to].flat()[0]?.text, sent!.replyTo?.text, sent!.subject, sent!.text?.trim()],
    [
      '"Harbour News" <news@torva.test>',
      '"Ann" <ann@example.com>',
      'desk@torva.test',
      'Re: Your message to Torva',
      'Yes,\n<always>.',
    ],
  );
  assert.match(String(sent!.html), /dir="auto".*sans-serif.*Yes,<br>&lt;always&gt;\./);

  const messageId = '<great@example.com>';
  // On equal times `arrivals` puts the contact message before the mail. A minute's distance makes
  // the visitor's mail surely the newer one.
  desk.db.exec("UPDATE contacts SET created_at = datetime(created_at, '-1 minute')");
  // The id of our answer is what leads this mail into the contact's thread:
  // `resolveInboundThreadKey` looks up the thread of what it answers.
  const answered = { messageId, inReplyTo: sent!.messageId };
  await write({ from: 'Ann <ANN@example.com>', subject: 'RE: it keys', text: 'Great!', ...answered });
  assert.equal(await synced(), 1);
  assert.deepEqual(threadOf('contact', contact).map(told), [
    ['inbound', 'Ann', 'Does it key alpha?', 'received'],
    ['outbound', 'Harbour News', 'Yes,\n<always>.', 'sent'],
    ['inbound', 'Ann', 'Great!', 'received'],
  ]);
  // Answering has marked the contact message as read, while nobody has opened the new mail yet.
  const seen = items().map(({ sourceType, isRead, replied }) => [sourceType, isRead, replied]);
  assert.deepEqual(seen, [
    ['email', false, true],
    ['contact', true, true],
  ]);

  const { id } = items()[0]!;
  await desk.mail.replyToInboxItem('email', id, { html: '<p>Enjoy</p>' });
  // Only HTML was written, so the text is taken from it. The visitor's mail names just the one it
  // answers, and so the references are made of that id and its own.
  const answer = desk.server.sent[1]!;
  assert.deepEqual(
    [answer.subject, answer.text, answer.inReplyTo, answer.references],
    ['RE: it keys', 'Enjoy', messageId, [sent!.messageId, messageId]],
  );

  // Whoever writes once more from the contact page's message goes on where the thread is.
  desk.server.refuse = () => 'Full';
  await assert.rejects(desk.mail.replyToInboxItem('contact', contact, { text: 'Lost' }));
  desk.server.refuse = undefined;
  await desk.mail.replyToInboxItem('contact', contact, { text: 'One more thing' });
  // The lost answer is left out of the chain: this one follows the last mail that was really sent,
  // and names all three before it.
  const last = desk.server.sent.at(-1)!;
  assert.deepEqual(
    [last.inReplyTo, last.references],
    [answer.messageId, [sent!.messageId, messageId, answer.messageId]],
  );
  // The contact message, the first answer, the visitor's mail, the answer to that, the lost one
  // and the last one.
  assert.equal(threadOf('contact', contact).length, 6);
  assert.equal(desk.mail.getOverview().unread, 0);
});

test('an answer that nobody got stays in the thread with its reason', async () => {
  const contact = addContact('Ann', 'ann@example.com', 'Hello');
  const reply = (entry: Record<string, unknown>) => desk.mail.replyToInboxItem('contact', contact, entry);
  // The sender is looked for before the body is checked, so without one this is the complaint
  // whatever the entry holds.
  await assert.rejects(reply({ text: 'Hi' }), { message: 'Add an active sender account before sending mail' });
  const { id } = desk.addSender();
  await assert.rejects(reply({ text: ' ' }), { message: 'Reply message is required' });
  await assert.rejects(reply({ text: 'x'.repeat(500_001) }), { message: 'Reply message is too long' });
  // A line break in the subject would otherwise begin a header of its own, here one with further
  // recipients.
  await assert.rejects(reply({ text: 'Hi', subject: 'a\nBcc: all' }), {
    message: 'Subject contains invalid characters',
  });
  // None of the refusals so far came from a mail server, so nothing but the contact message itself
  // is in the thread.
  assert.equal(threadOf('contact', contact).length, 1);

  desk.server.refuse = () => 'This mailbox is full';
  await assert.rejects(
    reply({ text: 'Hi', accountId: String(id) }),
    /^ServiceError: Reply could not be sent: .*is full/,
  );
  const [, failed] = threadOf('contact', contact);
  assert.deepEqual(told(failed!), ['outbound', 'Harbour News', 'Hi', 'failed']);
  assert.match(failed!.error!, /This mailbox is full/);
  const [item] = items();
  // A failed answer throws before the item is marked, so it still waits as unread and unanswered.
  assert.deepEqual([item!.replied, item!.isRead], [false, false]);
});

test('a desk that only pretends to send keeps its answers, and says so', async () => {
  // A second desk beside the one from `beforeEach`, because the transport is chosen when it is
  // opened. It is closed before the assertions, so one that fails doesn't leave it open.
  const pretending = await openTestDesk({ transportMode: 'json' });
  const { id } = pretending.addSender({ imapHost: '' });
  pretending.db.exec("INSERT INTO contacts (name, email, message) VALUES ('Ann', 'ann@example.com', 'Hello')");
  const tested = await pretending.mail.testAccount(id);
  const { status } = await pretending.mail.replyToInboxItem('contact', 1, { text: 'Hi' });
  const summary = pretending.db.prepare('SELECT provider_response_json FROM mail_messages').pluck().get();
  pretending.close();
  assert.deepEqual(tested, { smtp: { ok: true, simulated: true }, imap: { ok: false, skipped: true } });
  assert.equal(status, 'sent');
  assert.equal(JSON.parse(summary as string).simulated, true);
  // The test server was never signed in to, though the answer counts as sent.
  assert.equal(pretending.server.signIns, 0);
});

test('what the mail server has taken counts as sent, even when our copy is lost', async (t) => {
  const logged = t.mock.method(console, 'error', () => {});
  desk.addSender();
  const contact = addContact('Ann', 'ann@example.com', 'Hello');
  // Makes each insert of a mail fail, which happens only after the server has taken it.
  // `replyToInboxItem` must then log the error and give back a message made from the mail itself,
  // as an exception would look like a mail that never went out.
  desk.db.exec("CREATE TRIGGER full BEFORE INSERT ON mail_messages BEGIN SELECT RAISE(ABORT, 'disk is full'); END");
  const { status } = await desk.mail.replyToInboxItem('contact', contact, { text: 'Hi' });
  assert.equal(status, 'sent');
  assert.match(logged.mock.calls[0]!.arguments[0], /A reply was sent, but not stored: disk is full/);
});

test('only what is new in a mailbox is fetched, also after its server has counted it anew', async () => {
  desk.addSender();
  const { mailbox } = desk.server;
  await write({ subject: 'long ago' });
  // The next two mails get the uids 250 and 251, so the server announces 252. A first look starts
  // after 252 - 1 - 100 = 151, and the old mail lies before that.
  mailbox.uidnext = 250;
  await write({ subject: 'first' });
  mailbox.messages.at(-1)!.flags.push('\\Seen');
  await write({ subject: 'second', messageId: '<second@example.com>' });
  assert.equal(await synced(), 2);
  assert.equal(await synced(), 0);
  assert.deepEqual(subjects(), ['second', 'first']);
  assert.deepEqual(
    items().map(({ isRead }) => isRead),
    [false, true],
  );

  // The server starts over without changing its uidvalidity. After two mails it announces 3, which
  // is below the 251 read so far, and this alone makes `MailboxPlace` begin anew. "second" is
  // known by its message id and only gets its new uid, so one mail counts as new.
  mailbox.messages.length = 0;
  mailbox.uidnext = 1;
  await write({ subject: 'second', messageId: '<second@example.com>' });
  await write({ subject: 'third' });
  assert.equal(await synced(), 1);
  await write({ subject: 'fourth' });
  assert.equal(await synced(), 1);
  // Now the uidvalidity changes as well and all uids move up by ten. Everything is read once more,
  // and nothing may be stored twice.
  mailbox.uidvalidity += 1;
  mailbox.uidnext += 10;
  for (const message of mailbox.messages) message.uid += 10;
  assert.equal(await synced(), 0);
  // "first" is gone from the server but stays in the inbox: a sync takes nothing away.
  assert.deepEqual(subjects().toSorted(), ['first', 'fourth', 'second', 'third']);
});

test('whatever a server refuses, and wherever it hangs up, each mail is there once in the end', async (t) => {
  t.mock.method(console, 'warn', () => {});
  desk.addSender();
  assert.deepEqual(await desk.mail.syncInbox(), { results: [{ accountId: 1, ok: true, synced: 0 }], synced: 0 });
  // The mailbox starts empty, so each mail's subject is also its uid. That lets the test tell by
  // subject which uids have arrived.
  const [mails, neverGiven, hangsUp] = [150, 40, 70];
  for (let number = 1; number <= mails; number += 1) await write({ subject: String(number) });
  let asked = 0;
  // The requests 41 to 49 of each fifty are refused in a row, which is more than the five refusals
  // after which `takeAll` stops asking. Sync after sync therefore ends early, at ever other places
  // in the list.
  desk.server.withhold = (uid) => {
    asked += 1;
    if (uid === neverGiven) return '[UNAVAILABLE] Not now';
    if (uid === hangsUp || asked % 30 === 0) return '';
    return asked % 7 === 0 || asked % 50 > 40 ? '[LIMIT] Too many requests' : undefined;
  };
  // The results aren't looked at, as a single sync may well fail here. What counts is that the
  // thirty together bring each mail that can be had.
  for (let sync = 0; sync < 30; sync += 1) await desk.mail.syncInbox();
  const numbers = Array.from({ length: mails }, (_, at) => at + 1);
  const given = numbers.filter((number) => number !== neverGiven && number !== hangsUp);
  // Comparing the whole sorted list shows duplicates as well as gaps.
  assert.deepEqual(
    subjects()
      .map(Number)
      .toSorted((one, other) => one - other),
    given,
  );

  const complaint = () => desk.mail.listAccounts()[0]!.lastSyncError;
  // Uid 70 can be had from now on and is the one new mail; uid 40 remains as the one that is
  // missing.
  desk.server.withhold = (uid) => (uid === neverGiven ? '[UNAVAILABLE] Not now' : undefined);
  assert.equal(await synced(), 1);
  assert.match(complaint()!, /^1 mail is missing/);
  // Once the mail is gone from the server, the search no longer finds its uid. `listWaiting` then
  // drops it from the missing ones, and the complaint ends.
  desk.server.mailbox.messages.splice(neverGiven - 1, 1);
  assert.equal(await synced(), 0);
  assert.equal(complaint(), null);

  // This is no `SyntaxError`, so `take` doesn't leave the mail out for good but passes the error
  // on. The mail is noted as missing, and the next sync, with the real parser again, stores it.
  const hang = () => Promise.reject(refusal('This takes too long to read', 413));
  t.mock.method(ParserProcess.prototype, 'parse', hang, { times: 1 });
  await write({ subject: 'long' });
  assert.deepEqual([await synced(), await synced()], [0, 1]);
});

test('what a sync complained of is over as soon as one succeeds, also when the mailbox is empty by then', async (t) => {
  t.mock.method(console, 'warn', () => {});
  const { id, email } = desk.addSender({ imapUser: 'nobody' });
  const complaint = () => desk.mail.listAccounts()[0]!.lastSyncError;
  await desk.mail.syncInbox();
  assert.ok(complaint());
  // The mailbox is still empty here. Success is stamped all the same, because there is an earlier
  // error to clear.
  desk.mail.updateAccount(id, { imapUser: email });
  await synced();
  assert.equal(complaint(), null);

  await write({});
  desk.server.withhold = () => '[UNAVAILABLE] Not now';
  await synced();
  assert.match(complaint()!, /^1 mail is missing/);
  // The server still withholds everything, but nothing is left to ask for: with an empty mailbox
  // the list of missing mails is emptied without a search.
  desk.server.mailbox.messages.length = 0;
  await synced();
  assert.equal(complaint(), null);
});

test('a mailbox on another server is read as for the first time', async (t) => {
  const { id } = desk.addSender();
  await write({ messageId: '<moved@example.com>', subject: 'moved' });
  await synced();
  const other = await startMailServer();
  t.after(() => other.close());
  const mail = { from: 'ann@example.com', text: 'Hello' };
  // 149 mails here and the moved one make 150, so the server announces 151. A first look starts
  // after 151 - 1 - 100 = 50 and reads 100 mails. The moved one is known by its message id, which
  // leaves 99 new ones.
  for (let number = 1; number < 150; number += 1) await other.deliver({ ...mail, subject: 'new' });
  await other.deliver({ ...mail, messageId: '<moved@example.com>', subject: 'moved' });
  desk.mail.updateAccount(id, { imapHost: 'localhost', imapPort: other.imapPort });
  assert.equal(await synced(), 99);
  await other.deliver(mail);
  assert.equal(await synced(), 1);
});

test('a long mail is there with all its texts, whatever lies between them', async () => {
  desk.addSender();
  // 4000 lines of 78 bytes are 312,000 bytes, more than the 200,000 up to which a mail is fetched
  // whole. So each mail with this photo is put together anew from its texts.
  const photo = `Content-Type: image/jpeg\r\nContent-Transfer-Encoding: base64\r\n\r\n${`${'A'.repeat(76)}\r\n`.repeat(4000)}`;
  const plain = (text: string) =>
    `Content-Type: text/plain; charset=utf-8\r\nContent-Transfer-Encoding: 8bit\r\n\r\n${text}`;
  const html = (text: string) => `Content-Type: text/html\r\n\r\n<p>${text}</p>`;
  const attached = `Content-Disposition: attachment\r\n${plain('Attached')}`;
  const parts = (kind: string, ...inside: string[]) =>
    `Content-Type: multipart/${kind};\r\n boundary=${kind}\r\n\r\n${inside.map((part) => `--${kind}\r\n${part}\r\n`).join('')}--${kind}--`;
  // The attached text must not show up, and of two alternatives the plain one is taken. The last
  // mail has 240,000 bytes but no parts, so it is asked for once more as a whole with the higher
  // limit.
  const mails: [source: string, text: string][] = [
    [parts('mixed', plain('First'), photo, plain('Second')), 'First\nSecond'],
    [parts('mixed', photo, plain('Only')), 'Only'],
    [parts('mixed', html('First'), photo, html('Second')), 'First\n\nSecond'],
    [parts('mixed', plain('First'), photo, attached, html('Second')), 'First\nSecond'],
    [parts('alternative', plain('Text'), parts('mixed', html('HTML'), photo)), 'Text'],
    [plain('Long'.repeat(60_000)), 'Long'.repeat(60_000)],
  ];
  for (const [at, [source]] of mails.entries()) {
    // The place in the list serves as the subject, by which the text is found again below.
    await desk.server.deliver(`From: ann@example.com\r\nSubject: ${at}\r\n${source}\r\n`);
  }
  assert.equal(await synced(), mails.length);
  const texts = new Map(items().map(({ subject, preview }) => [subject, preview.trim()]));
  for (const [at, [, text]] of mails.entries()) assert.equal(texts.get(String(at)), text);
});

test('a mail joins the thread that it answers, else begins its own', async () => {
  desk.addSender();
  const named = (name: string) => `<${name}@example.com>`;
  // References are tried from the last to the first: for "c" the unknown one has no thread, so "a"
  // is next and wins over "b". For "d" the mail named in `inReplyTo` goes before all references.
  // "e" answers something that isn't here and begins a thread of its own.
  const mails: [name: string, answered: Pick<SendMailOptions, 'inReplyTo' | 'references'>, joins: string][] = [
    ['a', {}, 'a'],
    ['b', {}, 'b'],
    ['c', { references: [named('b'), named('a'), named('unknown')] }, 'a'],
    ['d', { inReplyTo: named('b'), references: [named('b'), named('a')] }, 'b'],
    ['e', { inReplyTo: named('unknown') }, 'e'],
  ];
  // The order matters: mails are taken by rising uid, so "a" and "b" must be stored before others
  // can join them.
  for (const [name, answered] of mails) await write({ subject: name, messageId: named(name), ...answered });
  await synced();
  const thread = desk.db.prepare<[string], string>('SELECT thread_key FROM mail_messages WHERE subject = ?').pluck();
  for (const [name, , joins] of mails) assert.equal(thread.get(name), thread.get(joins), name);
  // One thread each for "a" with "c", for "b" with "d", and for "e".
  assert.equal(new Set(mails.map(([name]) => thread.get(name))).size, 3);
  assert.match(thread.get('a')!, /^email:1:[\da-f]{24}$/);
});

test('whatever somebody sends is in the inbox or in the log, and the next one arrives', async (t) => {
  const logged = t.mock.method(console, 'warn', () => {});
  desk.addSender();
  const addresses = Array.from({ length: 10_000 }, (_, index) => `Reader ${index} <r${index}@example.com>`);
  const head = 'From: Ann <ann@example.com>\r\nSubject: ';
  const mails: Record<string, string> = {
    'unknown letters': 'Content-Type: text/plain; charset=x-none\r\n\r\nHello',
    'ten thousand addresses': `To: ${addresses.join(', ').replace(/(.{900}\S*) /g, '$1\r\n ')}\r\n\r\nHello`,
    'a megabyte of beginnings': `Content-Type: text/html\r\n\r\n${`${'<'.repeat(900)}\r\n`.repeat(1100)}`,
    'a large attachment': `Content-Type: multipart/mixed; boundary=x\r\n\r\n--x\r\n\r\nHello\r\n--x\r\nContent-Type: image/png\r\n\r\n${`${'A'.repeat(900)}\r\n`.repeat(5000)}`,
  };
  for (const [subject, rest] of Object.entries(mails)) await desk.server.deliver(`${head}${subject}\r\n${rest}`);
  // The encoded subject hides a line break, which must come out as a blank.
  await desk.server.deliver('From: ann@example.com\r\nSubject: =?utf-8?Q?two=0D=0Alines?=\r\n\r\nHello');
  await desk.server.deliver('No headers at all');
  await desk.server.deliver(`${head}too long\r\n${`X-Word: ${'x'.repeat(900)}\r\n`.repeat(1500)}\r\nHello`);
  await write({ subject: 'last' });
  // Its date lies a day ahead, so `arrivalOf` passes it over and takes the time when the server
  // got the mail.
  await write({ subject: 'from tomorrow', date: new Date(Date.now() + 86_400_000) });
  // Nine were delivered: the four above, the one with two lines, two that can't be read and these
  // last two. Seven remain.
  assert.equal(await synced(), 7);
  const now = new Date().toISOString();
  assert.ok(
    items().every(({ date }) => date <= now),
    'nothing stays on top of what comes later',
  );
  assert.deepEqual(subjects().toSorted(), [...Object.keys(mails), 'two lines', 'last', 'from tomorrow'].toSorted());
  // Any other warning wouldn't match and would give undefined here, so the comparison below also
  // shows that nothing else was logged.
  const left = logged.mock.calls.map(
    ({ arguments: [line] }) => /Message (\d+) of news@torva.test was left out/.exec(line)?.[1],
  );
  assert.deepEqual(left, ['6', '7']);
  const texts = items().map(({ subject, preview }) => [subject, preview.trim().slice(0, 5)]);
  assert.equal(Object.fromEntries(texts)['a large attachment'], 'Hello');
});

test('what comes while the disk is full is told as missing, and there after the next sync', async (t) => {
  t.mock.method(console, 'warn', () => {});
  desk.addSender();
  // 300,000 characters, more than the ten spare pages below can take, while the short mail behind
  // it is small.
  await write({ subject: 'long', text: 'Hello '.repeat(50_000) });
  await write({ subject: 'short' });
  const pages = Number(desk.db.pragma('page_count', { simple: true }));
  desk.db.pragma(`max_page_count = ${pages + 10}`);
  const [full] = (await desk.mail.syncInbox()).results;
  // A full disk ends the sync at once, before the place in the mailbox moves on. So the short mail
  // isn't tried either, and both are still waiting when there is room again.
  assert.deepEqual([full!.ok, subjects()], [false, []]);
  desk.db.pragma('max_page_count = 1000000');
  assert.equal(await synced(), 2);
});

test('one mailbox that fails is told, and the others are read', async () => {
  const broken = desk.addSender({ email: 'broken@torva.test', imapUser: 'nobody' });
  const working = desk.addSender();
  desk.addSender({ email: 'silent@torva.test', imapHost: '' });
  await write({});
  // Called directly, because `synced` would stop at the mailbox that fails.
  const { results } = await desk.mail.syncInbox();
  assert.deepEqual(
    results.map(({ accountId, ok }) => [accountId, ok]),
    [
      [broken.id, false],
      [working.id, true],
    ],
  );
  const stored = desk.mail.listAccounts().find(({ id }) => id === broken.id)!;
  assert.ok(stored.lastSyncError && stored.lastSyncAt);
  // What the caller is told and what is kept with the account is the same text.
  assert.equal(stored.lastSyncError, (results[0] as { error: string }).error);
  // An unknown account is looked up before any mailbox is read, so the call as a whole is rejected
  // instead of giving a result with an error.
  await assert.rejects(desk.mail.syncInbox(99), { message: 'Sender account not found' });
});

test('a mail server that never ends its answer is left, however fast or slowly it goes on', async (t) => {
  // Only `setTimeout` is replaced; the interval of the slow talker below runs in real time.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const talkers: ((client: Socket) => void)[] = [
    (client) => {
      const more = () => {
        // Writes until the socket's buffer is full; "drain" then starts it again, so the flood
        // goes as fast as the client reads.
        while (!client.destroyed && client.write('x'.repeat(100_000)));
      };
      client.on('drain', more);
      more();
    },
    (client) => {
      // A byte every ten milliseconds keeps the line from ever falling silent, so a limit on
      // silence alone wouldn't end it. The clock is then moved on by ten minutes at once.
      const more = setInterval(() => client.write('x'), 10);
      client.once('close', () => clearInterval(more));
      t.mock.timers.tick(10 * 60_000);
    },
  ];
  for (const talk of talkers) {
    let told = 0;
    const server = createServer((client) => {
      // The greeting lets the client begin; the talker starts with its first command. A socket
      // that is cut off may raise an error, which would end the process if nobody listened for it.
      client.on('error', () => {}).write('* OK\r\n');
      client.once('data', () => talk(client)).once('close', () => (told = client.bytesWritten));
    }).listen(0, '127.0.0.1');
    t.after(() => server.close());
    await once(server, 'listening');
    const { id } = desk.addSender({ email: `${talkers.indexOf(talk)}@b.cc`, imapPort: portOf(server) });
    const [result] = (await desk.mail.syncInbox(id)).results;
    assert.equal(result!.ok, false);
    assert.ok(told < 50_000_000, `${told} bytes`);
  }
});

test('a long inbox is whole and in order, whatever came at the same time', () => {
  // Thirty entries of each kind share a minute, so 450 of them spread over 15 minutes. With so
  // many equal times, a page can end in the midst of a minute, and nothing may get lost there.
  const minute = (at: number) => new Date(Date.UTC(2030, 0, 1, 0, Math.floor(at / 30))).toISOString();
  const mail = desk.db.prepare(
    "INSERT INTO mail_messages (direction, thread_key, received_at) VALUES ('inbound', 'email:1:a', ?)",
  );
  const contact = desk.db.prepare("INSERT INTO contacts (name, email, message, created_at) VALUES ('', '', '', ?)");
  for (let at = 0; at < 450; at += 1) {
    mail.run(minute(at));
    // The same moment in the form that SQLite's datetime gives: a blank instead of the T, and
    // neither fractions nor a Z. Both forms must be read as equal times.
    contact.run(minute(at).slice(0, 19).replace('T', ' '));
  }
  const inbox = items();
  assert.equal(new Set(inbox.map(({ sourceType, id }) => `${sourceType}:${id}`)).size, 900);
  const times = inbox.map(({ date }) => parseStoredTime(date)!);
  assert.deepEqual(
    times,
    times.toSorted((one, other) => other - one),
  );
  // The newest minute holds thirty of each, and on equal times the contact messages come first.
  assert.deepEqual(
    inbox.slice(0, 60).map(({ sourceType }) => sourceType),
    [...Array(30).fill('contact'), ...Array(30).fill('email')],
  );
});

test('long mails go out one at a time, however many there are', () => {
  const mail = desk.db.prepare(
    "INSERT INTO mail_messages (direction, thread_key, text_body, html_body) VALUES ('inbound', 'email:1:a', ?, ?)",
  );
  // Each round adds a long text, a long HTML and a short mail, which makes 15 items with ten long
  // ones among them.
  for (let at = 0; at < 5; at += 1) {
    mail.run('x'.repeat(300_000), null);
    mail.run(null, `<p>${'x'.repeat(300_000)}</p>`);
    mail.run('Hello', '<p>Hello</p>');
  }
  const slices = [...desk.mail.getInbox()];
  assert.equal(slices.flat().length, 15);
  // "Hello" has five characters, so whatever is longer is one of the long mails.
  for (const slice of slices) assert.ok(slice.filter(({ preview }) => preview.length > 5).length <= 1);
});

test('messages are read and unread, and what is missing is said', () => {
  const contact = addContact('Ann', 'ann@example.com', 'Hello');
  desk.mail.markInboxItem('contact', contact);
  assert.equal(desk.mail.getOverview().unreadContacts, 0);
  // Without the third argument an item is marked as read; false takes that back.
  desk.mail.markInboxItem('contact', contact, false);
  assert.equal(desk.mail.getOverview().unreadContacts, 1);
  const missing: [string, string][] = [
    ['contact', 'Contact message not found'],
    ['email', 'Email message not found'],
    ['fax', 'Unknown inbox source'],
  ];
  for (const [source, message] of missing) {
    assert.throws(() => desk.mail.markInboxItem(source, 99), { message });
    // The result isn't iterated here, so `getThread` has to complain when it is called, not only
    // once somebody reads from the thread.
    assert.throws(() => desk.mail.getThread(source, 99), { message });
  }
});
