import assert from 'node:assert/strict';
import { once } from 'node:events';
import { type AddressInfo, connect, createServer, type Socket } from 'node:net';
import { join } from 'node:path';
import { after, afterEach, test } from 'node:test';
import type { Page } from 'playwright-core';
import type { MailCampaign } from '../../app/shared/mail/broadcasts.ts';
import { senderAt } from '../support/devices/mailServer.ts';
import { slowLine } from '../support/slowLine.ts';
import { key, startAdminDesk, toast } from '../support/startAdminDesk.ts';

/**
 * Holds a tag with a handler, both kinds of quotes, an ampersand and non-Latin letters. Put into a
 * page unescaped, it would raise an alert; escaped wrongly, it would no longer compare equal.
 */
const MARKUP = `<img src=x onerror=alert(1)> "It's" & 東京`;

const desk = await startAdminDesk();
const { provider } = desk;
await desk.ask('POST accounts', { ...senderAt(provider), displayName: 'Harbour News' });
afterEach(() => {
  // Emptying the array in place keeps it the same object for whoever holds it, and lets each test
  // count its mails from index 0.
  provider.sent.length = 0;
  provider.refuse = undefined;
});
after(() => desk.stop());

const PICTURE = join(import.meta.dirname, '../../docs/controller.webp');

const tab = (page: Page, name: string) => page.getByRole('tab', { name, exact: true });
const setup = (page: Page) => page.locator('.setup');
const canvas = (page: Page) => page.locator('#emailCanvas');
const mail = (page: Page) => page.frameLocator('#emailPreviewFrame');
const kinds = (page: Page) => canvas(page).locator('.kind').allTextContents();

/** The view with a sender to choose. */
async function openBroadcasts(url?: string): Promise<Page> {
  const page = await desk.open('broadcasts', url);
  await hasSenders(page);
  return page;
}
/**
 * The first option alone doesn't count as a sender, hence the second. Options of a closed select
 * aren't visible to Playwright, so the wait is for 'attached'.
 */
const hasSenders = (page: Page) => page.locator('#campaignSender option').nth(1).waitFor({ state: 'attached' });

/** The picture of the selected block has come, and none of it lies out of sight. */
const isInView = `(() => {
  const picture = document.querySelector('#emailCanvas .on img');
  const [inner, outer] = [picture, picture.closest('.sheet-of-mail')].map((part) => part.getBoundingClientRect());
  return picture.naturalWidth > 0 && inner.top >= outer.top - 1 && inner.bottom <= outer.bottom + 1;
})()`;

async function writeTo(page: Page, recipients: string, subject: string): Promise<void> {
  await setup(page).getByLabel('Audience').selectOption('manual');
  await setup(page).getByLabel('Manual recipients').fill(recipients);
  await setup(page).getByLabel('Subject').fill(subject);
}

/**
 * Returns once the button is pressed, not once the mails are out, so callers wait for a toast
 * before they look at `provider.sent`.
 */
async function send(page: Page): Promise<void> {
  await key(page, 'Review & send').click();
  await page.getByLabel('I have checked the audience, sender and content.').check();
  await key(page, 'Send broadcast').click();
}

test('a broadcast is built from blocks, looked at, checked and sent, and reported', async () => {
  const page = await openBroadcasts();
  // MARKUP calls alert if it is ever treated as HTML, and this turns such an alert into a failure.
  page.on('dialog', (box) => assert.fail(`A script of an e-mail says ${box.message()}`));
  assert.deepEqual(await kinds(page), ['hero', 'text', 'button', 'footer']);

  await page.getByLabel('Heading').fill(MARKUP);
  await page.getByLabel('Copy').fill('Hi {{name}}');
  await key(page, 'Edit text block').click();
  // The picture is served from disk, because `isInView` needs it to load and that shouldn't depend
  // on the address in the block.
  await page.route('**/screenshot-controller-current.png', (route) => route.fulfill({ path: PICTURE }));
  await page.getByRole('button', { name: 'Image Full-width visual' }).click();
  await page.waitForFunction(isInView);
  assert.deepEqual(await kinds(page), ['hero', 'text', 'image', 'button', 'footer']);
  // The image moves from index 2 to 0 in two steps. The second Enter goes to whatever has the
  // focus, so it only works if the button keeps the focus after the first move.
  await key(page, 'Move block up').press('Enter');
  await page.keyboard.press('Enter');
  assert.deepEqual(await kinds(page), ['image', 'hero', 'text', 'button', 'footer']);
  await key(page, 'Edit text block').click();
  await key(page, 'Delete block').focus();
  // Repeated `down` without `up` is what a held key produces. Only the text block may go; if each
  // repeat counted, the button block selected next would be deleted too.
  for (const _moment of ['pressed', 'held', 'still held']) await page.keyboard.down('Enter');
  await page.keyboard.up('Enter');
  await page.locator('#blockKind').getByText('button').waitFor();
  assert.deepEqual(await kinds(page), ['image', 'hero', 'button', 'footer']);
  assert.ok(await key(page, 'Edit button block').evaluate((block) => block.matches(':focus')));

  await tab(page, 'Preview').click();
  await mail(page).getByRole('heading', { name: MARKUP }).waitFor();
  await key(page, 'Mobile').click();
  await page.waitForFunction("document.getElementById('emailPreviewFrame').clientWidth === 375");
  await tab(page, 'Preview').press('ArrowRight');
  await canvas(page).getByText(MARKUP).waitFor();

  await key(page, 'Review & send').click();
  // With no subject yet, the review must not open; the focus goes to the field that blocks it.
  assert.ok(
    await setup(page)
      .getByLabel('Subject')
      .evaluate((field) => field.matches(':focus:invalid')),
  );
  // These are separators with nothing between them, so they must count as no recipient rather than
  // as empty addresses.
  await writeTo(page, ' ,; ', MARKUP);
  await key(page, 'Review & send').click();
  await toast(page, 'Add at least one manual recipient.');
  // As mail programs and spreadsheets copy them.
  await writeTo(page, 'Ann Lee <ann@example.com>; "bo@example.com"\nann@example.com', MARKUP);
  await key(page, 'Review & send').click();
  const review = page.getByRole('dialog', { name: 'Review broadcast.' });
  // Three entries were typed, but ann stands there twice, once with a display name, so two
  // recipients remain.
  assert.deepEqual(await review.locator('dd').allTextContents(), [
    `Harbour News <${provider.email}>`,
    '2 manual recipients',
    MARKUP,
    '3 KB HTML',
  ]);
  await page.locator('[data-signal-step=deliver][aria-current]').waitFor();
  // The box that confirms the check isn't ticked yet, so this press must send nothing and leave
  // the dialog open for 'Keep editing'.
  await key(page, 'Send broadcast').click();
  assert.equal(provider.sent.length, 0, 'sent before it was checked');
  await key(page, 'Keep editing').click();
  await page.locator('[data-signal-step=compose][aria-current]').waitFor();
  // A returned text refuses the reader with that reason, and undefined lets the mail through. Here
  // ann gets hers and bo doesn't, which gives the '1 sent, 1 failed' in the toast.
  provider.refuse = (reader) => (reader === 'bo@example.com' ? 'No such reader' : undefined);
  await send(page);
  await toast(page, /^Broadcast sent to 1 recipient\. 1 failed: .*No such reader\.$/);

  const [sent] = provider.sent;
  assert.equal(sent!.subject, MARKUP);
  // The heading arrives escaped, and {{name}} has become 'ann', the part before the @, although
  // 'Ann Lee' was typed with the address.
  assert.match(String(sent!.html), /&lt;img src=x[^<]*<\/h1><p [^>]*>Hi ann<\/p>/);
  assert.match(sent!.text!, /Hi ann\n\nExplore Torva \(https:\/\/\S+\)/);
  assert.match(sent!.text!, /Unsubscribe \(https:\/\/\S+\/mail\/unsubscribe\?token=[\w-]{32}\)/);

  await page.locator('.sent', { hasText: '1 delivered' }).click();
  const report = page.getByRole('dialog', { name: 'Delivery report' });
  await report.getByRole('heading', { name: MARKUP }).waitFor();
  assert.deepEqual((await report.locator('dd').allTextContents()).slice(0, 4), [
    MARKUP,
    'Manual recipient list',
    '1',
    '1',
  ]);
  await report.getByText('Recipients (2)').click();
  // The failed recipient is listed first, although ann was written before bo.
  const [refused, reached] = await report.getByRole('listitem').allTextContents();
  assert.match(refused!, /^bo@example\.com.*No such reader/);
  assert.equal(reached, 'ann@example.comDelivered');
  // One mail was delivered and one refused, so nothing is queued and there is nothing to resume.
  assert.equal(await key(page, 'Resume queued delivery').count(), 0);
  await page.context().close();
});

test('a picture or a button that would lead nowhere is shown instead of being sent', async () => {
  const page = await openBroadcasts();
  await writeTo(page, 'ann@example.com', 'Ferries');
  const address = page.getByLabel('Link or image URL');
  await page.getByRole('button', { name: 'Image Full-width visual' }).click();
  for (const [kind, typed] of Object.entries({ image: 'C:\\Photos\\harbour.jpg', button: 'www.harbour.example' })) {
    await key(page, `Edit ${kind} block`).press('Enter');
    await address.fill(typed);
    // Another block is selected before the review, so the page has to go back to the faulty block
    // by itself and focus its address.
    await key(page, 'Edit text block').click();
    await key(page, 'Review & send').click();
    await page.locator('#blockKind').getByText(kind).waitFor();
    assert.ok(await address.evaluate((field) => field.matches(':focus:invalid')));
    // The repaired address lets the next round fail on its own block, and after the last round the
    // review opens.
    await address.fill('https://harbour.example/');
  }
  await key(page, 'Review & send').click();
  await page.getByRole('dialog', { name: 'Review broadcast.' }).waitFor();
  await page.context().close();
});

test('what a colleague has written into a template meanwhile is replaced only when that is meant', async () => {
  const [, { template }] = await desk.ask('POST templates', { name: 'Spring', subject: '', html: '<p>Spring</p>' });
  const page = await openBroadcasts();
  await tab(page, 'Templates').click();
  await page.locator('#templateGrid article', { hasText: 'Spring' }).getByText('Edit').click();
  // The colleague's change goes straight to the server while the editor is open, so the page still
  // holds the older template when it saves.
  await desk.ask(`PUT templates/${template.id}`, { subject: 'Theirs' });
  await page.getByLabel('Default subject').fill('Mine');
  // The wait for the question starts before the press, otherwise the dialog could come and go
  // unnoticed.
  const answer = async (how: 'dismiss' | 'accept') => {
    // the press may be over only when its question has been answered
    const asked = page.waitForEvent('dialog').then((question) => question[how]().then(() => question.message()));
    await key(page, 'Save template').click();
    assert.match(await asked, /Somebody has changed this template/);
  };
  const subject = async () => {
    const [, { templates }] = await desk.ask('GET templates');
    return (templates as { id: number; subject: string }[]).find(({ id }) => id === template.id)?.subject;
  };
  await answer('dismiss');
  assert.equal(await subject(), 'Theirs');
  await answer('accept');
  await toast(page, 'Template updated.');
  assert.equal(await subject(), 'Mine');
  await desk.ask(`DELETE templates/${template.id}`);
  await page.context().close();
});

test('a draft and a template bring a broadcast back, also a template that was deleted since', async () => {
  const page = await openBroadcasts();
  const asked: string[] = [];
  // Accepts and records every question. The comparison at the end then proves that exactly two
  // were asked, and would also reveal an alert from the script in the template.
  page.on('dialog', (box) => {
    asked.push(box.message());
    void box.accept();
  });
  await key(page, 'Load local draft').click();
  await toast(page, 'No local draft is saved in this browser.');
  await page.getByLabel('Heading').fill('Kept');
  await writeTo(page, 'ann@example.com', 'Draft');
  await key(page, 'Save local draft').click();
  await page.reload();
  await hasSenders(page);
  await key(page, 'Load local draft').click();
  await toast(page, 'Draft restored from ');
  // `includeHidden` finds the heading even where it is kept from assistive technology, which role
  // queries skip by default; waitFor still requires it to be visible.
  await canvas(page).getByRole('heading', { name: 'Kept', includeHidden: true }).waitFor();
  assert.equal(await setup(page).getByLabel('Manual recipients').inputValue(), 'ann@example.com');

  await key(page, 'Save as template').click();
  await page.getByLabel('Template name').fill(MARKUP);
  await key(page, 'Save template').click();
  await toast(page, 'Template saved.');
  await tab(page, 'Templates').click();
  const card = page.locator('#templateGrid article', { hasText: MARKUP });
  await card.getByText('Edit').click();
  await page.getByLabel('Default subject').fill('');
  await page.getByRole('dialog').getByLabel('HTML').fill('<p>Hi {{name}}</p><script>alert(1)</script>');
  await key(page, 'Save template').click();
  await toast(page, 'Template updated.');
  await card.getByText('No default subject').waitFor();
  await card.getByText('Use template').click();
  await mail(page).getByText('Hi {{name}}').waitFor();
  // A template without a default subject clears the field, so the draft's subject doesn't stay
  // behind with other content.
  assert.equal(await setup(page).getByLabel('Subject').inputValue(), '');
  await tab(page, 'Templates').click();
  await card.getByText('Delete').click();
  await toast(page, 'Template deleted.');

  await tab(page, 'Broadcasts').click();
  // The template is deleted by now, but its HTML was copied into the editor and can still be sent.
  await setup(page).getByLabel('Subject').fill('From a template');
  await send(page);
  await toast(page, 'Broadcast sent to 1 recipient.');
  // The plain text holds the greeting alone, without anything from the script that the template's
  // HTML contained.
  assert.equal(provider.sent[0]!.text!.trim(), 'Hi ann');

  await tab(page, 'Build').click();
  await page.getByRole('button', { name: 'Divider' }).click();
  await toast(page, 'Return to Torva blocks before adding a block.');
  await key(page, 'Return to blocks').click();
  await canvas(page).getByRole('heading', { name: 'Kept', includeHidden: true }).waitFor();
  await tab(page, 'HTML').click();
  // Emptied source still counts as custom source, so 'Build' shows the notice instead of the
  // blocks.
  await page.getByLabel('Email HTML').fill('');
  await tab(page, 'Build').click();
  await canvas(page).getByText('This email uses custom source.').waitFor();
  assert.deepEqual(asked, [
    `Delete the template “${MARKUP}”?`,
    'Replace the custom HTML with the current Torva blocks?',
  ]);
  await page.context().close();
});

test('a draft that is loaded at once goes to the few people it was written to, and a new sender stands back', async () => {
  const page = await openBroadcasts();
  await writeTo(page, 'ann@example.com', 'For Ann');
  await key(page, 'Save local draft').click();
  // The lists of audiences and senders are held up so that the draft can be loaded before they
  // arrive.
  await slowLine(page, /mail\/(audiences|accounts)$/);
  await page.reload();
  await tab(page, 'Senders').click();
  await key(page, 'Add sender').click();
  // The senders aren't loaded yet, so the form must not assume that the new one is the first and
  // offer it as the default.
  assert.equal(await page.getByLabel('Use as the default sender').isChecked(), false);
  await page.keyboard.press('Escape');
  await tab(page, 'Broadcasts').click();
  await key(page, 'Load local draft').click();
  await hasSenders(page);
  // Only once the audiences have filled the select does its value mean anything: their arrival
  // must not move a draft for one reader to another audience.
  await setup(page).getByLabel('Audience').locator('option').nth(1).waitFor({ state: 'attached' });
  assert.equal(await setup(page).getByLabel('Audience').inputValue(), 'manual');
  await page.context().close();
});

test('what was written by hand gives way to a draft, a template or another page only once somebody says so', async () => {
  await desk.ask('POST templates', { name: 'Season', subject: 'Season', html: '<p>Season</p>' });
  const page = await openBroadcasts();
  const source = page.getByLabel('Email HTML');
  await page.getByLabel('Heading').fill('Kept');
  await key(page, 'Save local draft').click();
  await tab(page, 'HTML').click();
  await source.fill('<p>By hand</p>');

  const useTemplate = async () => {
    await tab(page, 'Templates').click();
    await page.locator('#templateGrid article', { hasText: 'Season' }).getByText('Use template').click();
  };
  // Three ways to lose the hand-written source: loading a draft, using a template and closing the
  // page. `runBeforeUnload` is needed because a plain close skips the page's own question.
  for (const replace of [
    () => key(page, 'Load local draft').click(),
    useTemplate,
    () => page.close({ runBeforeUnload: true }),
  ]) {
    const asked = page.waitForEvent('dialog').then((question) => question.dismiss());
    // The dialog blocks the action that raised it, so both are awaited together; waiting for the
    // action first would hang.
    await Promise.all([asked, replace()]);
    await tab(page, 'Broadcasts').click();
    assert.equal(await source.inputValue(), '<p>By hand</p>');
  }

  await tab(page, 'Templates').click();
  await page.locator('#templateGrid article', { hasText: 'Season' }).getByText('Edit').click();
  const template = page.getByRole('dialog').getByLabel('HTML');
  await template.fill('<p>Spring</p>');
  // Escape and a click outside the dialog both try to close the template editor, and both must ask
  // before the changed HTML is dropped.
  for (const leave of [() => page.keyboard.press('Escape'), () => page.mouse.click(5, 5)]) {
    const asked = page.waitForEvent('dialog').then((question) => question.dismiss());
    await Promise.all([asked, leave()]);
    assert.equal(await template.inputValue(), '<p>Spring</p>');
  }
  await page.getByRole('dialog').getByText('Cancel').click();

  page.once('dialog', (question) => question.accept());
  await useTemplate();
  await mail(page).getByText('Season').waitFor();
  // The handler above was good for one question. A further one would be dismissed by Playwright
  // and the draft wouldn't load, so this also shows that an unedited template is replaced without
  // asking.
  await key(page, 'Load local draft').click(); // the template is still there
  await canvas(page).getByRole('heading', { name: 'Kept', includeHidden: true }).waitFor();
  await page.context().close();
});

test('a broadcast that never left the page isn’t taken for the last one with its subject', async () => {
  const page = await openBroadcasts();
  await writeTo(page, 'ann@example.com', 'Weekly');
  await send(page);
  await toast(page, 'Broadcast sent to 1 recipient.');
  await page.getByRole('dialog').waitFor({ state: 'hidden' });
  // An earlier campaign with the subject 'Weekly' exists on the server and was delivered. The page
  // must not take it for the outcome of the second attempt, which never gets out.
  await page.context().setOffline(true);
  await send(page);
  await toast(page, 'Nothing was sent');
  await page.context().close();
});

test('a delivery that outlives the connection is followed to its end, and nobody gets two mails', async () => {
  const proxy = await startProxy('POST /api/admin/mail/campaigns/send');
  const page = await openBroadcasts(proxy.url);
  // A placeholder for the type checker's sake; the Promise runs its callback at once, so the real
  // resolver is in place before anybody can call it.
  let goOn = () => {};
  const held = new Promise<void>((resolve) => {
    goOn = resolve;
  });
  provider.refuse = async (reader) => {
    // The mail to bo stays pending until `goOn`, which keeps the delivery unfinished at '1
    // delivered' while the connection is cut.
    if (reader === 'bo@example.com') await held;
    return undefined;
  };
  await writeTo(page, 'ann@example.com bo@example.com', 'Patience');
  await send(page);
  await page.getByText('“Patience” is on its way: 1 delivered.').waitFor();
  // Breaks the browser's request but not the delivery on the server. From here on the page has to
  // learn about progress by other requests.
  proxy.giveUp();
  await key(page, 'Keep editing').click();
  await page.locator('.sent', { hasText: 'Sending · 1 delivered' }).waitFor();
  goOn();
  await toast(page, 'Broadcast sent to 2 recipients.');
  assert.deepEqual(
    provider.sent.map(({ to }) => [to].flat()[0]!.text),
    ['ann@example.com', 'bo@example.com'],
  );
  await page.context().close();
  proxy.close();
});

/** Between the browser and the server; once it gives up, it lets none of these requests wait for its answer. */
async function startProxy(request: string) {
  // `sockets` holds both ends of each connection for the final cleanup, `waiting` only the browser
  // connections that have carried the watched request.
  const sockets = new Set<Socket>();
  const waiting = new Set<Socket>();
  let isPatient = true;
  const proxy = createServer((client) => {
    const upstream = connect(Number(new URL(desk.server.url).port), '127.0.0.1');
    // `on` returns the socket itself, so it can be added in the same step. The empty handler
    // matters: an 'error' event without a listener would end the test process.
    for (const socket of [client, upstream]) sockets.add(socket.on('error', () => {}));
    client.on('data', (chunk) => {
      // A marked connection stays marked, so after `giveUp` any later data on it closes it too, as
      // does a new attempt at the watched request. Other requests on fresh connections still pass.
      if (chunk.includes(request)) waiting.add(client);
      if (!isPatient && waiting.has(client)) client.destroy();
    });
    // `pipe` returns its target, so the chain carries requests to the server and answers back.
    client.pipe(upstream).pipe(client);
  });
  proxy.listen(0, '127.0.0.1');
  await once(proxy, 'listening');
  return {
    url: `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`,
    giveUp() {
      isPatient = false;
      for (const client of waiting) client.destroy();
    },
    close() {
      // Closing the listener only stops new connections; open ones would live on, so they are
      // destroyed one by one.
      proxy.close();
      for (const socket of sockets) socket.destroy();
    },
  };
}

test('a delivery that the provider limits says so everywhere, and is resumed from its report', async () => {
  const why = /2 still wait: .*Too many messages this hour\./;
  const page = await openBroadcasts();
  page.on('dialog', (box) => box.accept());
  // The first mail passes and every later one meets a 451, a temporary SMTP failure. That pauses
  // the campaign with two recipients still queued, unlike a refusal that fails a single reader.
  provider.refuse = () => (provider.sent.length > 0 ? '451 Too many messages this hour' : undefined);
  await writeTo(page, 'ann@example.com bo@example.com cy@example.com', 'Cut short');
  await send(page);
  await toast(page, /^The delivery stopped after 1 mail\. 2 still wait: .*Too many messages this hour\./);
  await page.locator('.sent', { hasText: 'Paused · 1 delivered' }).filter({ hasText: why }).click();
  const report = page.getByRole('dialog', { name: 'Delivery report' });
  await report.locator('.wrong').getByText(why).waitFor();
  provider.refuse = undefined;
  await key(page, 'Resume queued delivery').click();
  // The total counts the whole campaign: one mail before the pause and two after it.
  await toast(page, 'Delivery resumed. 3 messages delivered in total.');
  const [, { campaigns }] = await desk.ask('GET campaigns');
  assert.equal(campaigns.find(({ subject }: MailCampaign) => subject === 'Cut short')!.status, 'completed');
  await page.context().close();
});
