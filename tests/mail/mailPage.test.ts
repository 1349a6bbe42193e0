/*
 * Drives the admin desk's mail view in a browser: who may open it, how views are chosen, how a
 * message is answered from a new sender, and what the page tells when sending, syncing or the
 * connection fails. All tests share one desk and run in order, so contacts and senders pile up,
 * and the last test relies on writers and a sender that earlier ones created. There is no reset
 * between tests, so whoever sets `provider.refuse` has to clear it, and counts are compared with a
 * value taken beforehand.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import type { Page, Route } from 'playwright-core';
import { registerAccount } from '../support/accounts.ts';
import { gate } from '../support/gate.ts';
import { key, startAdminDesk, toast } from '../support/startAdminDesk.ts';

const MARKUP = `<img src=x onerror=alert(1)> "It's" & 東京`;

const desk = await startAdminDesk();
const { provider } = desk;
after(() => desk.stop());

const status = (page: Page, words: string) => page.locator('#mailSystemStatus').getByText(words).waitFor();
const timeline = (page: Page) => page.locator('#timeline .event');

test('opens for administrators only, from a link in their workspace', async () => {
  const { url } = desk.server;
  // With redirects left alone, the Location header can be read instead of the page it leads to.
  const ask = (path: string, headers = {}) => fetch(url + path, { headers, redirect: 'manual' });
  assert.equal((await ask('/admin')).headers.get('Location'), '/login?redirect=%2Fadmin');
  const { headers } = await registerAccount(url, 'ben@example.com');
  const refused = await ask('/admin', headers);
  assert.deepEqual([refused.status, await refused.text()], [403, 'Admin access required']);
  // The page may be framed by its own origin only.
  assert.match((await ask('/admin', desk.headers)).headers.get('Content-Security-Policy')!, /frame-ancestors 'self'/);

  const workspace = async (who: object) => (await ask('/dashboard', who)).text();
  assert.doesNotMatch(await workspace(headers), /href="\/admin"/);
  assert.match(await workspace(desk.headers), /href="\/admin"/);
});

test('the address and the keys choose a view', async () => {
  const page = await desk.open('teams');
  const chosen = (name: string) => page.getByRole('tab', { name, selected: true }).waitFor();
  await chosen('Teams');
  // Teams is the last tab, so the right arrow wraps round to Mail, the first.
  await page.getByRole('tab', { name: 'Teams' }).press('ArrowRight');
  await chosen('Mail');
  // Each key starts from the view the former one chose: End goes to the last tab, the left arrow
  // one back to Users, Home to the first. The address follows each time.
  for (const [pressed, view] of [
    ['End', 'Teams'],
    ['ArrowLeft', 'Users'],
    ['Home', 'Mail'],
  ] as const) {
    await page.keyboard.press(pressed);
    await chosen(view);
    assert.equal(new URL(page.url()).hash, `#${view.toLowerCase()}`);
  }
  await page.evaluate("location.hash = 'senders'");
  await chosen('Senders');
  // No tab belongs to 'inbox', so the view stays as it was, with one panel visible rather than
  // none.
  await page.evaluate("location.hash = 'inbox'");
  await chosen('Senders');
  assert.equal(await page.locator('[data-admin-panel]:visible').count(), 1);
  await page.evaluate("location.hash = 'mail'");
  await key(page, 'Sent broadcasts').press('Enter');
  await page.locator('#campaignHistory:focus').waitFor();
  await page.context().close();
});

test('a visitor is answered from a new sender, and what comes back stands in the same thread', async () => {
  desk.writeContact({ name: MARKUP, message: `${MARKUP}\n\nDoes it key?` });
  const page = await desk.open('senders');
  page.on('dialog', (box) => assert.fail(`A script of a mail says ${box.message()}`));

  await key(page, 'Add sender').click();
  await page.getByLabel('Display name').fill('Harbour News');
  await page.getByLabel('Email address').fill(provider.email);
  for (const [group, port] of [
    ['Outgoing / SMTP', provider.smtpPort],
    ['Incoming / IMAP', provider.imapPort],
  ] as const) {
    const fields = page.getByRole('group', { name: group });
    await fields.getByLabel('Host').fill('127.0.0.1');
    await fields.getByLabel('Port').fill(String(port));
    await fields.getByLabel('Use a secure TLS connection').uncheck();
    // Only the outgoing password is filled in, so the first save has to stop at the missing
    // incoming one.
    if (group === 'Outgoing / SMTP') await fields.getByLabel('Password').fill(provider.password);
  }
  const incoming = page.getByRole('group', { name: 'Incoming / IMAP' }).getByLabel('Password');
  await key(page, 'Save sender').click();
  assert.ok(await incoming.evaluate((field) => field.matches(':invalid')), 'a mailbox needs its password');
  await incoming.fill(provider.password);
  await key(page, 'Save sender').click();
  await toast(page, 'Sender added.');
  await key(page, 'Test').click();
  await toast(page, `${provider.email} passed the connection test.`);
  await page.getByText('ready', { exact: true }).waitFor();
  // The focus must be on the Test button again after the check, so that keyboard users don't lose
  // their place.
  await page.locator('[data-sender-action=test]:focus').waitFor();

  await page.getByRole('tab', { name: 'Mail' }).click();
  await page.getByRole('option', { name: 'Does it key?' }).click();
  // The blank line must become a new paragraph in the HTML part, and `<both>` must appear as text
  // there instead of being taken for a tag.
  await page.getByLabel('Message', { exact: true }).fill('It does.\n\nOn <both> outputs.');
  await key(page, 'Send reply').click();
  await toast(page, 'Reply sent to ann@example.com.');
  await timeline(page).nth(1).waitFor();
  const [sent] = provider.sent;
  assert.equal(sent!.text?.trim(), 'It does.\n\nOn <both> outputs.');
  assert.match(String(sent!.html), /It does\.<\/p><p [^>]*>On &lt;both&gt; outputs\./);

  // The script and MARKUP would raise an alert if the mail were shown unfiltered. The sixty extra
  // lines make it tall, so that the next mail lies far down the thread.
  const html = `<p>Great!</p><script>alert(2)</script>${MARKUP}${'<br>And more'.repeat(60)}`;
  const answered = { from: 'ann@example.com', inReplyTo: sent!.messageId };
  await provider.deliver({ ...answered, subject: 'Re: Re:', html });
  await provider.deliver({ ...answered, subject: 'PS', text: 'Bye' });
  await key(page, 'Sync mail').click();
  await toast(page, 'Mail sync complete. 2 new messages.');
  await key(page, 'Refresh message').click();
  // Index 3 is the fourth event: the question, the reply and the two mails that came back.
  await timeline(page).nth(3).waitFor();
  assert.deepEqual(await timeline(page).locator('[data-text=sender]').allTextContents(), [
    MARKUP,
    'Torva reply',
    'ann@example.com',
    'ann@example.com',
  ]);
  const [question, , answer] = await timeline(page).locator('[data-text=body]').allTextContents();
  assert.equal(question, `${MARKUP}\n\nDoes it key?`);
  assert.match(answer!, /^Great!/);

  await page.getByRole('option', { name: 'PS' }).click();
  const chosen = timeline(page).and(page.locator('[aria-current]'));
  await chosen.getByText('Bye').waitFor();
  // The long answer stands above this mail, so its lower edge only fits the window if the page has
  // scrolled to it.
  const { y, height } = (await chosen.boundingBox())!;
  assert.ok(y + height <= page.viewportSize()!.height, 'what was opened stands below what it answers');
  await page.context().close();
});

test('a reply that nobody got and an inbox that can’t be read are not told as done', async () => {
  desk.writeContact({ name: 'Full Mailbox', email: 'full@example.com' });
  const page = await desk.open();
  await page.getByRole('option', { name: 'Full Mailbox' }).click();
  provider.refuse = () => 'the mailbox is full';
  await page.getByLabel('Message', { exact: true }).fill('Hello?');
  await key(page, 'Send reply').click();
  await timeline(page)
    .getByText(/^Not sent: .*the mailbox is full/)
    .waitFor();
  await status(page, 'Reply failed');
  // A failed reply leaves its text in the box, so that it can be sent again without retyping.
  assert.equal(await page.getByLabel('Message', { exact: true }).inputValue(), 'Hello?');
  provider.refuse = undefined;

  // Nothing is expected to listen on port 1, so this mailbox can't be read. The sender stays in
  // the desk and serves as the other address in the last test.
  const signIn = { smtpHost: '127.0.0.1', smtpPassword: 'x', imapHost: '127.0.0.1', imapPort: 1, imapPassword: 'x' };
  await desk.ask('POST accounts', { email: 'closed@torva.test', ...signIn });
  await page.reload();
  await page.getByRole('option', { name: 'Full Mailbox' }).waitFor(); // else the inbox is read once more, and says so last
  await key(page, 'Sync mail').click();
  await toast(page, 'closed@torva.test could not be synced');
  await status(page, 'Sync failed');
  await page.context().close();
});

test('without a mail service, what people wrote on the website is read and counted all the same', async () => {
  desk.writeContact({ name: 'Early Bird' });
  const page = await desk.open();
  // Every request to the mail interface now gets a 404, while the contact messages come by another
  // path. The reload makes the page start under that condition.
  await page.route(/admin\/mail\//, (route) => route.fulfill({ status: 404 }));
  await page.reload();
  await status(page, 'Contact inbox ready');
  // The unread number stands in two places, which must agree. Earlier tests may have left unread
  // messages, so the test looks for one less than before and not for a fixed number.
  const unread = () => Promise.all(['#unreadContacts', '#inboxUnread'].map((place) => page.innerText(place)));
  const [before] = await unread();
  await page.getByRole('option', { name: 'Early Bird' }).click();
  await page.locator('.msg[aria-selected=true]:not(.new)').waitFor();
  const left = String(Number(before) - 1);
  assert.deepEqual(await unread(), [left, left]);
  await page.context().close();
});

test('a reply that is sent again after its connection broke arrives once', async () => {
  desk.writeContact({ name: 'Cut Off', email: 'cut@example.com' });
  const page = await desk.open();
  await page.getByRole('option', { name: 'Cut Off' }).click();
  await page.getByLabel('Message', { exact: true }).fill('Hello!');
  const before = provider.sent.length;
  // The request reaches the server and is carried out, but its answer is thrown away. The browser
  // sees a failure although the mail has gone out.
  const breakOff = async (route: Route) => {
    await route.fetch();
    await route.abort();
  };
  // Only the first attempt is broken off; the second goes through and must be recognised as the
  // same reply, which leaves one mail in total.
  await page.route(/reply$/, breakOff, { times: 1 });
  await key(page, 'Send reply').click();
  await status(page, 'Reply failed');
  await key(page, 'Send reply').click();
  await toast(page, 'Reply sent to cut@example.com.');
  assert.equal(provider.sent.length - before, 1);

  await page.getByLabel('Message', { exact: true }).fill('One more thing');
  // Without cookies the session is gone, and the page must say so rather than report an ordinary
  // failure.
  await page.context().clearCookies();
  await key(page, 'Send reply').click();
  await toast(page, 'You are signed out. Sign in again in another tab');
  await page.context().close();
});

test('what was begun for one message is neither shown nor sent to another', async () => {
  desk.writeContact({ name: 'First Writer', email: 'first@example.com' });
  desk.writeContact({ name: 'Second Writer', email: 'second@example.com' });
  const page = await desk.open();
  const open = (name: string) => page.getByRole('option', { name }).click();
  const reply = page.getByLabel('Message', { exact: true });

  // the first one's thread arrives last
  const { isOpen: late, open: answerFirst } = gate();
  await page.route(/inbox\/contact\/\d+$/, async (route) => {
    const answer = await route.fetch();
    // Only the first writer's thread is held back; the second one's passes at once and is on
    // screen when the late answer comes.
    if ((await answer.text()).includes('First Writer')) await late;
    await route.fulfill({ response: answer });
  });
  await open('First Writer');
  await reply.fill('Dear first');
  await open('Second Writer');
  assert.equal(await reply.inputValue(), '');
  // The wait is set up before the answer is released, otherwise the response could arrive
  // unnoticed.
  const arrived = page.waitForResponse(async (response) => (await response.text()).includes('First Writer'));
  answerFirst();
  await arrived;
  // The late thread has arrived by now and must not take over the view, or a reply could go to the
  // wrong person.
  await page.getByText('Replying to second@example.com').waitFor();
  await open('First Writer');
  // Each message keeps its own unfinished reply, which comes back when it is opened again.
  assert.equal(await reply.inputValue(), 'Dear first');
  // Waits for handlers that are still running, so that none tries to answer on a page already
  // closed.
  await page.unrouteAll({ behavior: 'wait' });
  await page.context().close();
});

test('what is written while a reply is being sent stays, and so does a subject of one’s own', async () => {
  desk.writeContact({ name: 'Quick Writer', email: 'quick@example.com' });
  const page = await desk.open();
  const reply = page.getByLabel('Message', { exact: true });
  const subject = page.getByRole('textbox', { name: 'Subject' });
  await page.getByRole('option', { name: 'Quick Writer' }).click();
  await subject.fill('Your question');
  await reply.fill('Yes.');
  // The handler holds the request while it types, so the new text is certain to be written during
  // sending. Only the text that was sent may be cleared afterwards.
  await page.route(/reply$/, async (route) => {
    await reply.fill('PS: From Monday on.');
    await route.continue();
  });
  await key(page, 'Send reply').click();
  await timeline(page).getByText('Yes.').waitFor();
  assert.equal(await reply.inputValue(), 'PS: From Monday on.');
  assert.equal(await subject.inputValue(), 'Your question');
  await page.context().close();
});

test('a long inbox is drawn bit by bit, and searched as a whole', async () => {
  for (let day = 1; day <= 500; day += 1) {
    // A higher number means an older message, so Reader 500 is the oldest and isn't among the rows
    // drawn at first.
    desk.writeContact({ name: `Reader ${day}`, message: `Question ${day}`, age: `-${day} days` });
  }
  const page = await desk.open();
  const rows = page.getByRole('option');
  await page.getByText('Reader 1', { exact: true }).waitFor();
  const atFirst = await rows.count();
  assert.ok(atFirst < 100, `${atFirst} were drawn at once`);
  await rows.last().scrollIntoViewIfNeeded();
  // Counting starts at 0, so index `atFirst` is the first row beyond those drawn before the
  // scroll.
  await rows.nth(atFirst).waitFor();

  // Blanks at the ends and capitals are ignored, and the match lies in a part of the list that
  // scrolling hasn't reached.
  await page.getByLabel('Search messages').fill(' QUESTION 500 ');
  await page.getByText('1 signal', { exact: true }).waitFor();
  await page.getByRole('option', { name: 'Reader 500' }).click();
  // Reader 500 wrote on the website, so together with the search that still applies, this source
  // leaves nothing.
  await page.getByLabel('Source').selectOption('Email inbox');
  await page.getByText('No messages match this view.').waitFor();
  await page.context().close();
});

test('a mail is answered by whom it came to, at the address that it names', async () => {
  // The reply address differs from the sender, as in a fraud attempt. The answer goes to the named
  // address, in lower case, and the page points out the difference.
  await provider.deliver({
    from: 'boss@example.com',
    replyTo: 'Stranger@example.com',
    subject: 'Urgent',
    text: 'Pay!',
  });
  await desk.ask('POST sync');
  const page = await desk.open();
  const from = page.locator('#replySender');
  const answering = (email: string) =>
    from.locator('option:checked', { hasText: email }).waitFor({ state: 'attached' });
  await page.getByRole('option', { name: 'First Writer' }).click();
  const other = await from.locator('option', { hasText: 'closed@torva.test' }).getAttribute('value');
  // A sender picked by hand for a website message must not carry over to a mail, which is answered
  // from the mailbox it came to.
  await from.selectOption(other);

  await page.getByRole('option', { name: 'Urgent' }).click();
  await answering(provider.email);
  await page.getByText('Replying to stranger@example.com, not to the sender boss@example.com').waitFor();
  await from.selectOption(other);
  await key(page, 'Refresh message').click();
  await page.getByRole('option', { name: 'Second Writer' }).click();
  // The hand-picked sender holds for another website message, even though a mail was opened and
  // refreshed in between, and the mail then gets its own address again.
  await answering('closed@torva.test');
  await page.getByRole('option', { name: 'Urgent' }).click();
  await answering(provider.email);
  await page.getByLabel('Message', { exact: true }).fill('Who are you?');
  await key(page, 'Send reply').click();
  await toast(page, 'Reply sent to stranger@example.com.');
  assert.equal([provider.sent.at(-1)!.to].flat()[0]!.text, 'stranger@example.com');
  await page.context().close();
});
