import assert from 'node:assert/strict';
import { once } from 'node:events';
import { after, before, test } from 'node:test';
import type { AddressObject, ParsedMail } from 'mailparser';
import type { CampaignEntry, FullCampaign } from '../../app/shared/mail/broadcasts.ts';
import { ask as askAt, signInAdmin, WITH_ADMIN } from '../support/accounts.ts';
import { type MailServerStandIn, senderAt, startMailServer } from '../support/devices/mailServer.ts';
import { startTestServer, type TestServer } from '../support/startTestServer.ts';

const env = { ...WITH_ADMIN, PUBLIC_BASE_URL: 'https://torva.test' };
let provider: MailServerStandIn;
let server: TestServer;
let admin: Record<string, string>;
before(async () => {
  provider = await startMailServer();
  server = await startTestServer({ env });
  admin = await signInAdmin(server.url);
  await ask('POST accounts', senderAt(provider));
});
after(async () => {
  provider.close();
  await server.stop();
});

/**
 * Only the first blank is replaced, so 'POST accounts' becomes 'POST /api/admin/mail/accounts'.
 * `server` and `admin` are read at each call, which keeps this usable after a restart has replaced
 * both.
 */
const ask = (route: string, body?: object) => askAt(server.url, route.replace(' ', ' /api/admin/mail/'), admin, body);
const broadcast = (recipients: CampaignEntry['recipients']): CampaignEntry => ({
  name: 'Autumn <notes>',
  subject: 'New this autumn',
  html: '<p>Hi {{name}}</p>',
  recipients,
});
const addressOf = (mail: ParsedMail) => (mail.to as AddressObject).value[0]!.address!;

/** The page behind a reader's link, opened or confirmed, without a session. */
async function visit(link: string, options: RequestInit = {}): Promise<[status: number, text: string]> {
  // The links carry the public base URL, where nothing listens during the test, so the origin is
  // swapped for that of the running server.
  const answer = await fetch(link.replace(env.PUBLIC_BASE_URL, server.url), options);
  return [answer.status, await answer.text()];
}

test('one reader leaves by the link, one by a press in the mail program, and the next broadcast leaves both out', async () => {
  const readers = ['ann@example.com', 'bo@example.com', 'cy@example.com'];
  assert.equal((await ask('POST campaigns/send', broadcast(readers)))[0], 201);
  const links = provider.sent.map((mail) => {
    const { unsubscribe } = mail.headers.get('list') as unknown as { unsubscribe: { url: string } };
    assert.ok(String(mail.html).includes(`href="${unsubscribe.url}"`));
    return unsubscribe.url;
  });

  const [opened, page] = await visit(links[0]!);
  assert.equal(opened, 200);
  assert.match(page, /Confirm that <b>an••@example\.com<\/b> .* like “Autumn &lt;notes&gt;”\./);
  const form = /<form method="post" action="([^"]+)">/.exec(page)![1]!;
  // A second confirmation must get the same page as the first, not an error about a used link.
  for (const _press of ['first', 'second']) {
    const [status, done] = await visit(env.PUBLIC_BASE_URL + form, { method: 'POST' });
    assert.deepEqual([status, /<h1>(.*)<\/h1>/.exec(done)?.[1]], [200, 'You are unsubscribed.']);
  }
  // A mail program posts this form straight to the link from the List-Unsubscribe header, without
  // opening the page first.
  const oneClick = { method: 'POST', body: new URLSearchParams({ 'List-Unsubscribe': 'One-Click' }) };
  assert.equal((await visit(links[1]!, oneClick))[0], 200);
  // Merely opening the link must not unsubscribe anybody: cy does no more than that and still gets
  // the next broadcast.
  assert.equal((await visit(links[2]!))[0], 200);

  const [, { campaign }] = await ask('POST campaigns/send', broadcast(readers));
  const became = (campaign as FullCampaign).recipients.map(({ status }) => status);
  assert.deepEqual(became, ['suppressed', 'suppressed', 'sent']);
  assert.deepEqual(provider.sent.slice(3).map(addressOf), ['cy@example.com']);

  const foreign = `${env.PUBLIC_BASE_URL}/mail/unsubscribe?token=unknown`;
  const json = { method: 'POST', headers: { Accept: 'application/json' } };
  const unknown = { error: 'Unsubscribe link is invalid or has expired' };
  assert.deepEqual(await visit(foreign, json), [404, JSON.stringify(unknown)]);
  assert.deepEqual(await visit(links[2]!, json), [200, '{"success":true}']);
  const [status, gone] = await visit(foreign);
  assert.deepEqual([status, /<h1>(.*)<\/h1>/.exec(gone)?.[1]], [404, 'Link unavailable']);
});

test('a thousand readers get one mail each, though nobody waits, the server dies and two resume at once', async () => {
  provider.sent.length = 0;
  const sent = async (count: number) => {
    // The count is checked before each wait, so a number already reached returns at once instead
    // of waiting for an event that may not come.
    while (provider.sent.length < count) await once(provider.events, 'sent');
  };
  const readers = Array.from({ length: 1000 }, (_, index) => `reader${index}@example.com`);

  const closed = new AbortController();
  const waiting = fetch(`${server.url}/api/admin/mail/campaigns/send`, {
    method: 'POST',
    signal: closed.signal,
    body: JSON.stringify(broadcast(readers)),
    headers: { ...admin, 'Content-Type': 'application/json' },
  });
  await sent(100);
  closed.abort();
  await assert.rejects(waiting);
  // The request was dropped at 100 mails, so reaching 300 shows that delivery doesn't depend on
  // the caller.
  await sent(300);
  await server.kill();

  server = await startTestServer({ folder: server.folder, env });
  admin = await signInAdmin(server.url);
  const [, { campaigns }] = await ask('GET campaigns');
  const [{ id, status, totalCount }] = campaigns;
  assert.deepEqual([status, totalCount], ['paused', 1000]);
  // Both calls may succeed, but they must share one delivery; the check for duplicate addresses
  // below would catch two running side by side.
  const resumed = await Promise.all([ask(`POST campaigns/${id}/resume`), ask(`POST campaigns/${id}/resume`)]);
  assert.deepEqual(
    resumed.map(([answered]) => answered),
    [200, 200],
  );

  const [, { campaign }] = (await ask(`GET campaigns/${id}`)) as [number, { campaign: FullCampaign }];
  const unknown = campaign.recipients.filter(({ status }) => status !== 'sent');
  assert.ok(unknown.length <= 1, 'only the mail that was on its way');
  for (const { error } of unknown) assert.match(error!, /Torva restarted during this recipient/);
  assert.deepEqual([campaign.status, campaign.sentCount], ['completed', 1000 - unknown.length]);

  const reached = provider.sent.map(addressOf);
  assert.equal(new Set(reached).size, reached.length, 'nobody got two');
  const missed = readers.filter((reader) => !reached.includes(reader));
  // The reverse isn't demanded: a mail may have arrived just before the kill, with its recipient
  // not yet recorded as sent.
  assert.ok(missed.every((reader) => unknown.some(({ email }) => email === reader)));
});
