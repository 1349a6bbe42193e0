/*
 * Drives templates, campaigns and unsubscribing through `MailService`, with a database and a mail
 * server that belong to the test desk. The tests steer the server through `refuse`, which judges a
 * reader's address, and `refuseMail`, which judges the mail itself, then compare the stored states
 * with what arrived in `sent`. All but one of them use a single desk. The hook after each test
 * clears campaigns, suppressions, arrived mails and refusals, while senders, users and the count
 * of sign-ins stay.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { type AddressInfo, connect, createServer, type Socket } from 'node:net';
import { after, afterEach, before, test } from 'node:test';
import type { ParsedMail } from 'mailparser';
import { createTransport } from 'nodemailer';
import { openTestDesk, type TestDesk } from '../../../../../tests/support/openTestDesk.ts';
import type { CampaignEntry } from '../../../../shared/mail/broadcasts.ts';
import type { MailOptions } from '../MailFrame.ts';
import { MailService } from '../MailService.ts';

let desk: TestDesk;
before(async () => {
  desk = await openTestDesk({ publicBaseUrl: 'https://torva.test' });
  // Gives entries without an `accountId` a sender to go out from.
  desk.addSender();
});
afterEach(() => {
  desk.db.exec('DELETE FROM mail_campaigns; DELETE FROM mail_suppressions');
  // Empties the array in place, so the server and the tests go on sharing the same one.
  desk.server.sent.length = 0;
  desk.server.refuse = undefined;
  desk.server.refuseMail = undefined;
});
after(() => desk.close());

/** By an administrator who is deleted meanwhile. */
const send = (entry: Partial<CampaignEntry>) =>
  desk.mail.sendCampaign({ subject: 'Tonight', html: '<p>Hi {{ NAME }}</p>', ...entry }, 4711);
/**
 * Numbered from 0: `readers(5)` ends with `reader4`, and the refusals below pick readers by these
 * numbers.
 */
const readers = (count: number) => Array.from({ length: count }, (_, index) => `reader${index}@example.com`);
const statuses = ({ recipients }: { recipients: { status: string }[] }) => recipients.map(({ status }) => status);

// Follows one template from creation to deletion, then builds a second service to see the seeding
// again.
test('templates keep what a change leaves out, and the one to begin with comes back', () => {
  const first = [...desk.mail.listTemplates()].flat()[0]!;
  assert.equal(first.name, 'Torva signal update');
  const created = desk.mail.createTemplate({ name: ' Weekly ', html: '<p>One</p><p>Two</p>' });
  // The name is trimmed, an absent subject becomes empty, and the text is derived from the HTML
  // with a blank line between paragraphs.
  assert.deepEqual([created.name, created.subject, created.text], ['Weekly', '', 'One\n\nTwo']);

  const { name, subject, html, text } = desk.mail.updateTemplate(created.id, {
    subject: 'News',
    htmlBody: '<p>Three</p>',
  });
  // `htmlBody` replaces the HTML, but the text isn't named and so stays as it was, although it no
  // longer matches.
  assert.deepEqual([name, subject, html, text], ['Weekly', 'News', '<p>Three</p>', 'One\n\nTwo']);
  // An empty text is a named one: it asks for a new text from the present HTML.
  assert.equal(desk.mail.updateTemplate(created.id, { text: '' }).text, 'Three');

  const incomplete = { message: 'Template name and HTML are required' };
  assert.throws(() => desk.mail.updateTemplate(created.id, { html: '' }), incomplete);
  assert.throws(() => desk.mail.createTemplate({ name: 'Empty' }), incomplete);
  // Names are compared without regard to case, and it is the database that objects, not a check in
  // the service.
  assert.throws(
    () => desk.mail.createTemplate({ name: 'WEEKLY', html: 'x' }),
    /UNIQUE constraint failed: mail_templates.name/,
  );

  for (const { id } of [created, first]) desk.mail.deleteTemplate(id);
  assert.throws(() => desk.mail.deleteTemplate(created.id), { message: 'Mail template not found' });
  // A new service over the same database seeds again, because the first template was deleted
  // above.
  const restarted = new MailService(desk.db, { credentialSecret: 'a secret of this test and no other' });
  assert.deepEqual(
    [...restarted.listTemplates()].flat().map((template) => template.name),
    [first.name],
  );
});

test('an audience has each address once, with the name that came first', async () => {
  // Ann is both a user and a contact, Cy wrote twice with different spelling, and one contact has
  // no valid address.
  desk.db.exec(`
    INSERT INTO users (email, name, render_token) VALUES ('Ann@example.com', 'Ann', 'a'), ('bo@example.com', '', 'b');
    INSERT INTO contacts (name, email, message, created_at) VALUES
      ('Old Cy', 'cy@example.com', 'Hi', '2026-01-01 00:00:00'), ('Cy', ' CY@example.com', 'Hi', '2026-02-01 00:00:00'),
      ('Anna', 'ann@example.com', 'Hi', '2026-01-01 00:00:00'), ('Nobody', 'nobody', 'Hi', '2026-01-01 00:00:00')`);
  // These counts can be higher than the number of recipients: `all` says 5 here, while the
  // campaign below reaches 3, once the second Cy and the invalid address have dropped out.
  const counts = desk.mail.getAudiences().map(({ key, count }) => [key, count]);
  assert.deepEqual(counts, [
    ['all_users', 2],
    ['contacts', 4],
    ['all', 5],
    ['manual', null],
  ]);
  // Ann has her name as a user, not Anna from the contacts, and Cy has the one from his later
  // message.
  const { recipients } = await send({ audience: 'all' });
  assert.deepEqual(
    recipients.map(({ name, email }) => [name, email]),
    [
      ['Ann', 'ann@example.com'],
      ['', 'bo@example.com'],
      ['Cy', 'cy@example.com'],
    ],
  );
  // Splits into four pieces: two spellings of Dee, `nobody` with its `\r`, and Eve. Two readers
  // are left.
  const written = await send({ recipients: 'Dee@example.com; dee@example.com\nnobody\r\n,eve@example.com' });
  assert.deepEqual(
    written.recipients.map(({ email }) => email),
    ['dee@example.com', 'eve@example.com'],
  );
});

// The cases cover sender, subject, body and audience; 1001 readers are just one above the limit.
test('what cannot be sent is refused before anything is written', async () => {
  const refused: [object, string][] = [
    [{ accountId: 99 }, 'Sender account not found'],
    [{ subject: 'a\nb' }, 'Subject contains invalid characters'],
    [{ html: ' ' }, 'Campaign HTML is required'],
    [{ html: `<p>${'x'.repeat(1_000_000)}</p>` }, 'This e-mail is too long'],
    [{ audience: 'everybody' }, 'Choose a valid campaign audience'],
    [{ recipients: ['nobody'] }, 'The selected audience has no valid recipients'],
    [{ recipients: readers(1001) }, 'A campaign can contain at most 1000 recipients'],
  ];
  for (const [entry, message] of refused) await assert.rejects(send(entry), { message });
  // No case may leave a campaign behind, which holds as long as `send` stores nothing before its
  // last check.
  assert.deepEqual(desk.mail.listCampaigns(), []);
});

test('each reader gets a mail of his own, over one connection', async () => {
  desk.server.signIns = 0;
  // A record with a name, a bare address, and an address that looks like a placeholder. The last
  // one shows that a filled-in value isn't mistaken for an unsubscribe link of the author's own.
  const people = [{ name: 'Ann <b>', email: 'ann@example.com' }, 'bo@example.com', 'unsubscribe_url@example.com'];
  // Blanks and capitals in a placeholder don't matter, and an unknown one such as `{{other}}`
  // stays as written.
  const html = '<p>Hi {{ NAME }} ({{email}}), {{other}}</p>';
  const campaign = await send({ html, text: 'Hi {{name}}', recipients: people, templateId: 4711 });
  assert.deepEqual([campaign.status, campaign.sentCount, campaign.audience], ['completed', 3, 'manual']);
  // Three mails, one sign-in: the run keeps its transport open from the first reader to the last.
  assert.equal(desk.server.signIns, 1);

  const [ann, bo] = desk.server.sent as [ParsedMail, ParsedMail];
  // The plain text takes the name as it is, whereas the HTML below has to escape it.
  assert.equal(ann.text, 'Hi Ann <b>');
  const [link] = /https:\/\/torva\.test\/mail\/unsubscribe\?token=[\w-]{32}/.exec(String(ann.html))!;
  assert.match(
    String(ann.html),
    /^<p>Hi Ann &lt;b&gt; \(ann@example\.com\), \{\{other\}\}<\/p>\n<div.*>Unsubscribe<\/a><\/div>/,
  );
  // The header carries the same link as the body, so both lead to the same token.
  assert.deepEqual(ann.headers.get('list'), {
    unsubscribe: { url: link },
    'unsubscribe-post': { name: 'List-Unsubscribe=One-Click' },
  });
  // Without a name, the greeting takes the part of the address before the `@`.
  assert.match(String(bo.html), /^<p>Hi bo \(/);
  // Each token belongs to one reader: Ann's link in Bo's mail would let him unsubscribe her.
  assert.ok(!String(bo.html).includes(link));
  assert.match(String(desk.server.sent[2]!.html), /Unsubscribe<\/a>/);

  // Where the author has placed the link himself, no second one is added at the end.
  const linked = await send({ html: '<a href="{{unsubscribe_url}}">Leave</a>', recipients: 'cy@example.com' });
  assert.equal(linked.status, 'completed');
  assert.match(
    String(desk.server.sent[3]!.html),
    /^<a href="https:\/\/torva\.test\/mail\/unsubscribe\?token=[\w-]{32}">Leave<\/a>\s*$/,
  );
});

test('whom the mail server refuses has failed, and the others get their mail', async () => {
  desk.server.refuse = (address) => (address === 'ann@example.com' ? 'No such reader' : undefined);
  const mixed = await send({ recipients: ['ann@example.com', 'bo@example.com'] });
  // One failure among delivered mails still makes a completed campaign; `failed` is for the one
  // below, where nobody was reached.
  assert.deepEqual([mixed.status, mixed.failedCount, statuses(mixed)], ['completed', 1, ['failed', 'sent']]);
  assert.match(mixed.recipients[0]!.error!, /No such reader/);
  // Three of the four complaints differ just in the address. With that replaced by `<…>` they are
  // one reason, and the summary names it with its count.
  desk.server.refuse = (address) => (address.startsWith('reader3') ? 'Moved away' : `<${address}>: No such reader`);
  const [most, one] = [await send({ recipients: readers(4) }), await send({ recipients: readers(1) })];
  assert.match(most.unreached!, /^4 failed, 3 of them: .*<…>: No such reader\.$/);
  assert.match(one.unreached!, /^1 failed: .*No such reader\.$/);
  const none = await send({ recipients: 'ann@example.com' });
  assert.equal(none.status, 'failed');
  // Nobody is queued, so the resume sends nothing and gives back an equal campaign.
  assert.deepEqual(await desk.mail.resumeCampaign(none.id), none);
});

// Checks when a run goes on and when it gives up. Troubles other than a refused reader are
// counted, a mail that gets through sets the count back to 0, and the second in a row ends the
// run.
test('after a refusal or a broken connection, the others get their mail as long as the server takes any', async () => {
  const [FULL, LIMIT, SPAM] = ['450 Mailbox busy', '451 Too many messages this hour', '554 Looks like spam'];
  const only = (number: number, reason: string) => (reader: string) =>
    reader === `reader${number}@example.com` ? reason : undefined;
  // Refuses from the given number on, so that troubles follow one another; `only` leaves a success
  // after the trouble.
  const from = (number: number, reason: string) => (reader: string) =>
    Number(/\d+/.exec(reader)) >= number ? reason : undefined;
  // With the hourly limit from reader 1 on, reader 0 is sent, readers 1 and 2 are put back, and
  // the run stops at two in a row, so 3 and 4 aren't tried. Where the delivery state is unknown,
  // the readers tried are marked failed instead, since they may have the mail, and those after
  // them wait.
  const cases: [Partial<Pick<TestDesk['server'], 'refuse' | 'refuseMail'>>, statuses: string, why: RegExp][] = [
    [{ refuse: only(1, FULL) }, 'sent queued sent sent sent', /^1 still waits: .*Mailbox busy\.$/],
    [{ refuse: from(1, LIMIT) }, 'sent queued queued queued queued', /^4 still wait: .*Too many messages this hour\.$/],
    [{ refuseMail: from(2, SPAM) }, 'sent sent queued queued queued', /^3 still wait: .*Looks like spam\.$/],
    [{ refuseMail: only(1, '') }, 'sent failed sent sent sent', /^1 failed: Delivery state is unknown/],
    [
      { refuseMail: from(1, '') },
      'sent failed failed queued queued',
      /^2 failed: Delivery state is unknown.* 2 still wait/,
    ],
    [{ refuse: from(1, '') }, 'sent queued queued queued queued', /^4 still wait: /],
  ];
  for (const [refusals, expected, why] of cases) {
    // Clears both refusals first, or the one of the case before would still apply.
    Object.assign(desk.server, { refuse: undefined, refuseMail: undefined }, refusals);
    const campaign = await send({ recipients: readers(5) });
    assert.equal(statuses(campaign).join(' '), expected, String(why));
    assert.match(campaign.unreached!, why);
    // Anybody still waiting makes the campaign paused, even when others have failed for good.
    assert.equal(campaign.status, campaign.waitingCount > 0 ? 'paused' : 'completed');
  }
});

test('a resume begins with those who were not tried yet, and two at once are one', async () => {
  // Hits readers 0 and 1, which is enough to end the first run before anything is sent.
  desk.server.refuse = (reader) => (/[01]/.test(reader) ? '450 No such reader, perhaps' : undefined);
  const paused = await send({ recipients: readers(5) });
  assert.equal(desk.server.sent.length, 0);
  // Both calls start in the same turn, so the second finds the promise of the first in
  // `deliveries`.
  const [resumed, other] = await Promise.all([1, 2].map(() => desk.mail.resumeCampaign(paused.id)));
  assert.deepEqual(resumed, other);
  assert.deepEqual(statuses(resumed!), ['queued', 'queued', 'sent', 'sent', 'sent']);
  // Readers 2 to 4 go first and have one attempt each. Had 0 and 1 led again, their two troubles
  // in a row would have ended this run as well.
  assert.deepEqual(
    resumed!.recipients.map(({ attempts }) => attempts),
    [2, 2, 1, 1, 1],
  );
  // Three mails for three readers: a second run beside the first could have sent some twice.
  assert.equal(desk.server.sent.length, 3);
});

// A rejected sign-in would meet the next reader too, so the run ends at the first one, and all
// five stay queued.
test('with a wrong password, the server is asked once', async () => {
  const { id } = desk.addSender({ email: 'wrong@torva.test', smtpUser: desk.server.email, smtpPassword: 'wrong' });
  desk.server.signIns = 0;
  const campaign = await send({ accountId: id, recipients: readers(5) });
  assert.deepEqual([campaign.status, campaign.waitingCount, desk.server.signIns], ['paused', 5, 1]);
  assert.match(campaign.unreached!, /^5 still wait: .*Wrong user name or password\.$/);
  assert.equal(desk.mail.listCampaigns()[0]!.unreached, campaign.unreached);
});

test('without a way to the mail server everybody waits, and a resume reaches them', async () => {
  // Kept to be put back below; the tests after this one send with the same accounts.
  const password = desk.db.prepare('SELECT smtp_password_encrypted FROM mail_accounts').pluck().get();
  const store = desk.db.prepare('UPDATE mail_accounts SET smtp_password_encrypted = ?');
  // Has the version and three filled parts, so it passes the vault's check of the form and fails
  // when it is unsealed.
  store.run('v1.of.another.key');
  // The error reaches the caller, yet `finalizeCampaign` runs in a `finally`, so the campaign is
  // left paused with its queue intact.
  await assert.rejects(send({ recipients: readers(2) }), /could not be decrypted/);
  // The rejected call gave back no campaign, so its id has to come from the list.
  const { id, status } = desk.mail.listCampaigns()[0]!;
  assert.deepEqual([status, statuses(desk.mail.getCampaign(id))], ['paused', ['queued', 'queued']]);
  store.run(password);
  assert.equal((await desk.mail.resumeCampaign(id)).sentCount, 2);
});

// Puts a relay between the sender and the desk's mail server, so the line can be cut while the
// server itself lives on.
test('when the mail server goes in the middle, the others wait, and a resume reaches them', async (t) => {
  const ends: Socket[] = [];
  const line = createServer((client) => {
    const server = connect(desk.server.smtpPort, '127.0.0.1');
    // A destroyed socket may report an error, and without a listener that would end the process.
    for (const end of [client, server]) ends.push(end.on('error', () => {}));
    client.pipe(server).pipe(client);
  });
  const cut = () => {
    line.close();
    for (const end of ends) end.destroy();
  };
  t.after(cut);
  await once(line.listen(0, '127.0.0.1'), 'listening');
  const { port } = line.address() as AddressInfo;
  const { id } = desk.addSender({ email: 'away@torva.test', smtpUser: desk.server.email, smtpPort: port });
  // `void` makes the answer `undefined`, so reader 1 isn't refused: the line is cut while his
  // address is being handled.
  desk.server.refuse = (address) => void (address === 'reader1@example.com' && cut());

  const paused = await send({ accountId: id, recipients: readers(4) });
  // The state of reader 1 is skipped on purpose, and so left open; what counts is that those after
  // him are still queued.
  const [first, , ...others] = statuses(paused);
  assert.deepEqual([paused.status, first, others], ['paused', 'sent', ['queued', 'queued']]);
  // The relay is still closed, so this resume gets nowhere and must not use up the waiting
  // readers.
  assert.deepEqual(statuses(await desk.mail.resumeCampaign(paused.id)).slice(2), others);
  desk.server.refuse = undefined;
  // Leads the sender past the relay. The next run looks the account up again and so takes the new
  // port.
  desk.mail.updateAccount(id, { smtpPort: desk.server.smtpPort });
  assert.deepEqual(statuses(await desk.mail.resumeCampaign(paused.id)).slice(2), ['sent', 'sent']);
});

test('a mail server that says nothing is asked once, not for each reader', async (t) => {
  // Shortens the wait for the server's greeting to 50 milliseconds, as nodemailer's own limit
  // would hold up the test.
  const impatient: MailOptions['transportFactory'] = (settings) =>
    createTransport({ ...settings, greetingTimeout: 50 });
  // Needs a desk of its own, since the transport factory is fixed when the service is built.
  const waiting = await openTestDesk({ transportFactory: impatient });
  // Accepts connections but writes nothing, so the greeting that SMTP begins with doesn't come.
  const silent = createServer().listen(0, '127.0.0.1');
  t.after(() => {
    silent.close();
    waiting.close();
  });
  await once(silent, 'listening');
  waiting.addSender({ smtpPort: (silent.address() as AddressInfo).port });
  const campaign = await waiting.mail.sendCampaign({ subject: 'Tonight', html: 'Hi', recipients: readers(3) });
  assert.deepEqual([campaign.status, statuses(campaign)], ['paused', ['queued', 'queued', 'queued']]);
  // A reader who is put back stays queued, but carries the reason with him.
  assert.match(campaign.recipients[0]!.error!, /This port may need TLS/);
});

test('whoever leaves while a broadcast waits or is being sent gets it no more', async () => {
  const leave = (email: string) => {
    // Reads the token from the table, in place of following the link in a mail.
    const tokens = desk.db.prepare('SELECT unsubscribe_token FROM mail_campaign_recipients WHERE email = ?').pluck();
    desk.mail.unsubscribe(tokens.get(email) as string);
  };
  // Cy leaves while Ann's mail is under way. The run has read its queue by then, so it is `claim`,
  // asked right before each mail, that has to leave him out.
  desk.server.refuse = (address) => void (address === 'ann@example.com' && leave('cy@example.com'));
  const sending = await send({ recipients: ['ann@example.com', 'bo@example.com', 'cy@example.com'] });
  assert.deepEqual(statuses(sending), ['sent', 'sent', 'suppressed']);
  assert.deepEqual([sending.status, sending.sentCount, sending.suppressedCount], ['completed', 2, 1]);

  // Queues everybody again by hand, even Cy, so that the resume has to find out by itself who has
  // left.
  desk.db.exec(`
    UPDATE mail_campaigns SET status = 'paused'; UPDATE mail_campaign_recipients SET status = 'queued'`);
  leave('ann@example.com');
  const resumed = await desk.mail.resumeCampaign(sending.id);
  // Bo alone gets a second mail; being queued doesn't outweigh a suppression.
  assert.deepEqual(statuses(resumed), ['suppressed', 'sent', 'suppressed']);
});

// Makes storing the copy fail after the mail has gone out. The transaction takes back `markSent`
// along with the copy, so the state has to be set once more outside it, or a reader who has the
// mail wouldn't count as sent.
test('what the mail server has taken counts as sent, even when our copy is lost', async (t) => {
  // Keeps the expected complaint out of the test's output and records it for the check below.
  const logged = t.mock.method(console, 'error', () => {});
  desk.db.exec("CREATE TRIGGER full BEFORE INSERT ON mail_messages BEGIN SELECT RAISE(ABORT, 'disk is full'); END");
  // The desk is shared, so the trigger must go even if the test fails.
  t.after(() => desk.db.exec('DROP TRIGGER full'));
  const { sentCount } = await send({ recipients: readers(2) });
  assert.equal(sentCount, 2);
  assert.match(logged.mock.calls[0]!.arguments[0], /A broadcast's mail was sent, but not stored: disk is full/);
});
