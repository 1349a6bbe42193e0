/*
 * Goes through the pages on which administrators see accounts, teams and contact messages, in a
 * real browser against a real server. The tests share one server and its database, so each brings
 * accounts or rows of its own and looks for them by address or name instead of counting rows. Data
 * comes in through the API or, where that would be slow or needs a page of its own, straight
 * through the database. What the page says is then compared with what was stored.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import type { Browser, Page } from 'playwright-core';
import { ADMIN, ask as askAt, postJson, registerAccount, signInAdmin, WITH_ADMIN } from '../support/accounts.ts';
import { databaseOf } from '../support/databaseOf.ts';
import { launchBrowser } from '../support/launchBrowser.ts';
import { openSignedIn } from '../support/openSignedIn.ts';
import { startTestServer, type TestServer } from '../support/startTestServer.ts';
import { toldAfter } from '../support/toldAfter.ts';

/**
 * Holds a tag, both kinds of quotes, a backslash, Arabic and Japanese. A page shows it unchanged
 * only if it puts it in as text and not as HTML.
 */
const MARKUP = `<img src=x onerror=alert(1)> "It's"  \\ قناة & 東京`;

let server: TestServer;
let browser: Browser;
let admin: { Cookie: string };
before(async () => {
  server = await startTestServer({ env: WITH_ADMIN });
  admin = await signInAdmin(server.url);
  browser = await launchBrowser();
});
after(async () => {
  await browser?.close();
  await server?.stop();
});

const ask = (...asked: [route: string, headers: Record<string, string>, body?: object]) => askAt(server.url, ...asked);
const register = (email: string, name: string) =>
  postJson(`${server.url}/api/auth/register`, { email, name, password: 'a secret' });

const open = (path: string, headers: { Cookie: string }, options?: Parameters<typeof openSignedIn>[3]) =>
  openSignedIn(browser, server.url + path, headers, options);

/**
 * Doesn't wait: without a matching row it gives an empty list, so callers first wait for something
 * that comes with the row.
 */
const cellsOf = (page: Page, text: string) =>
  page.locator('tbody tr', { hasText: text }).locator('td').allTextContents();

test('an administrator sees every account, and removes one only with a yes of his own and of the server', async () => {
  await register('eve@example.com', MARKUP);
  await register('nameless@example.com', '');
  const page = await open('/admin#users', admin);
  const bin = (email: string) => page.locator('tr', { hasText: email }).getByTitle('Delete user');
  await bin('eve@example.com').waitFor();
  const [, name, , registered, login] = await cellsOf(page, 'eve@example.com');
  assert.deepEqual([name, login], [MARKUP, 'Never']);
  // Fits the end of a date and a time, such as `2030 14:05`, and leaves open how the date before
  // it is written.
  assert.match(registered!, /\d \d\d:\d\d/);
  assert.equal((await cellsOf(page, 'nameless@example.com'))[1], '-');

  const sent: string[] = [];
  page.on('request', (request) => sent.push(request.method()));
  page.once('dialog', async (question) => {
    assert.ok(question.message().startsWith('Are you sure you want to delete user "eve@example.com"?\n'));
    await question.dismiss();
  });
  await bin('eve@example.com').click();
  // A request made after the click: once it is answered, a `DELETE` that the click had caused
  // would be in `sent` too.
  await page.evaluate(() => fetch('/api/auth/me'));
  assert.ok(!sent.includes('DELETE'), 'without a yes nothing is deleted');

  const remove = (email: string) => toldAfter(page, () => bin(email).click());
  assert.equal(await remove(ADMIN.email), 'Cannot delete your own account');
  const asked = '**/api/admin/users/*';
  // Neither body is JSON, and the second even comes with status 200, so a page that went by the
  // status alone would announce a deletion that never took place.
  for (const failure of [
    { status: 502, body: 'Bad gateway' },
    { status: 200, body: 'Sign in to this network' },
  ]) {
    await page.route(asked, (route) => route.fulfill(failure));
    assert.equal(await remove('eve@example.com'), 'Failed to delete user');
    // Without this the next deletion would get the made-up answer too and never reach the server.
    await page.unroute(asked);
  }
  assert.equal(await remove('eve@example.com'), 'User deleted successfully');
  await bin('eve@example.com').waitFor({ state: 'detached' });

  // Deletes the account behind the back of the open page, whose row for it is still there to be
  // clicked.
  const [, { users }] = await ask('GET /api/admin/users', admin);
  const { id } = users.find(({ email }: { email: string }) => email === 'nameless@example.com');
  await ask(`DELETE /api/admin/users/${id}`, admin);
  assert.equal(await remove('nameless@example.com'), 'User not found');
});

test('an administrator sees every team and who is in it', async () => {
  const ann = await registerAccount(server.url, 'ann@example.com');
  await register('ben@example.com', '');
  const name = `Harbour ${MARKUP}`;
  const [, { team }] = await ask('POST /api/teams', ann.headers, { name });
  await ask(`POST /api/teams/${team.id}/members/add`, ann.headers, { email: 'ben@example.com' });
  const page = await open('/admin#teams', admin);
  const key = page.locator('tr', { hasText: name }).getByRole('button', { name: 'View Members' });
  await key.press('Enter');
  const dialog = page.getByRole('dialog');
  await dialog.waitFor();
  // Leaves out the first cell and compares the next three: name, owner and number of members.
  assert.deepEqual((await cellsOf(page, name)).slice(1, 4), [name, 'ann', '2']);
  assert.equal(await dialog.getByRole('heading').textContent(), `${name} - Members`);
  const people = await dialog
    .locator('li')
    .evaluateAll((rows) =>
      rows.map((row) => [...row.querySelectorAll('b, small, span')].map((part) => part.textContent)),
    );
  // Ben gave no name, so his address stands in its place as well.
  assert.deepEqual(people, [
    ['ann', 'ann@example.com', 'Owner'],
    ['ben@example.com', 'ben@example.com', 'Member'],
  ]);
  // Nothing is clicked, so the focus has to be on something in the dialog that closes it.
  await page.keyboard.press('Enter');
  await dialog.waitFor({ state: 'hidden' });

  // Nobody takes a list that can't be read for an empty one.
  const refused = { status: 500, json: { error: 'database is locked' } };
  // Fits the addresses of both lists: the members fail at the next key press, the teams after the
  // reload.
  await page.route(/members$|admin\/teams$/, (route) => route.fulfill(refused));
  // Works only if the closing dialog gave the focus back to `View Members`; otherwise Enter would
  // open nothing.
  assert.equal(await toldAfter(page, () => page.keyboard.press('Enter')), 'Failed to load team members');
  await page.reload();
  await page.getByText('Failed to load teams').waitFor();
});

test('a page without a mail desk shows administrators the contact messages in a table', async () => {
  const db = databaseOf(server);
  db.prepare('INSERT INTO contacts (name, email, message) VALUES (?, ?, ?)').run(MARKUP, 'eve@example.com', MARKUP);
  db.close();
  // No more than the elements that the script fills, in place of a whole page.
  const body = `<p id="stats"></p><p id="unreadContacts"></p><table><tbody id="contactsBody"></tbody></table>
    <script src="/js/adminManager.js"></script>`;
  const answer = { contentType: 'text/html; charset=utf-8', body };
  const openTable = (headers: { Cookie: string }) =>
    open('/messages', headers, { prepare: (page) => page.route('**/messages', (route) => route.fulfill(answer)) });
  const page = await openTable(admin);
  const unread = page.locator('#unreadContacts');
  await unread.getByText('1').waitFor();
  assert.deepEqual((await cellsOf(page, 'eve@example.com')).slice(1, 4), [MARKUP, 'eve@example.com', MARKUP]);
  await page.getByRole('button', { name: 'Mark Read' }).click();
  await unread.getByText('0').waitFor();
  // Without `exact` the name would also fit a cell that merely contains the word, such as one with
  // `Mark Read`.
  await page.getByRole('cell', { name: 'Read', exact: true }).waitFor();

  // Signed in, but no administrator: the script has to send this account away.
  const stranger = await openTable((await registerAccount(server.url, 'carl@example.com')).headers);
  await stranger.waitForURL('**/login');
});

test('of many accounts only those in sight are laid out, and every one can be found', async () => {
  const db = databaseOf(server);
  // Written straight into the database to spare a hundred registrations; these accounts are only
  // listed and never sign in.
  const add = db.prepare("INSERT INTO users (email, name, password_hash) VALUES (?, 'Crowd', '')");
  for (let number = 1; number <= 100; number += 1) add.run(`crowd${number}@example.com`);
  db.close();
  const page = await open('/admin#users', admin);
  const isLaidOut = (email: string, expected: boolean) =>
    page.waitForFunction(`[...document.querySelectorAll('#usersBody td')]
      .find(({ textContent }) => textContent === '${email}')
      ?.checkVisibility({ contentVisibilityAuto: true }) === ${expected}`);
  await isLaidOut('crowd100@example.com', true);
  await isLaidOut('crowd1@example.com', false);
  // The browser's own search in the page. It finds the row only if it is in the document though
  // not laid out, and has to bring it into sight.
  await page.evaluate("find('crowd1@example.com')");
  await isLaidOut('crowd1@example.com', true);
  await page.context().close();
});
