/*
 * Checks the administrator's lists of accounts, teams and contact messages in a real browser
 * against a running server. The server, the browser and the administrator's cookie are made once
 * and shared by the tests, so what one test leaves behind is still there for the next. Each test
 * puts its data in over HTTP or straight into the database, opens a page that carries its
 * visitor's cookie, and compares table cells and dialogs with what went in.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { Browser, Page } from 'playwright-core';
import { openSecondConnection } from '../app/src/database/openSecondConnection.ts';
import { ADMIN, ask as askAt, postJson, registerAccount, signInAdmin, WITH_ADMIN } from './support/accounts.ts';
import { launchBrowser } from './support/launchBrowser.ts';
import { startTestServer, type TestServer } from './support/startTestServer.ts';

/**
 * A page that put this in as HTML would turn the tag into an image without text, and the cell
 * would no longer equal the string. The quotes, the double blank, the backslash (one, once the
 * template literal is read) and the other scripts must come through unchanged too.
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
// The question marks matter when the start fails half way: whatever did start is still ended, and
// the first error isn't buried under a second one.
after(async () => {
  await browser?.close();
  await server?.stop();
});

const ask = (...asked: [route: string, headers: Record<string, string>, body?: object]) => askAt(server.url, ...asked);
const register = (email: string, name: string) =>
  postJson(`${server.url}/api/auth/register`, { email, name, password: 'a secret' });

/**
 * A context of its own keeps visitors apart, so a stranger's page never shares the administrator's
 * session. The cookie goes along as a header with the page's requests, which spares the tests the
 * login form.
 */
async function newPage({ Cookie }: { Cookie: string }): Promise<Page> {
  const context = await browser.newContext({ baseURL: server.url, extraHTTPHeaders: { Cookie } });
  return context.newPage();
}

/** What the page says in the end in a box of the browser's own; its questions before that are answered with yes. */
async function toldAfter(page: Page, act: () => Promise<void>): Promise<string> {
  // The wait is set up before the act, or a quick box could be missed. While anything listens for
  // dialogs Playwright no longer closes them itself, so the caller must have a handler that
  // accepts them; without it the click would hang on the first question.
  const [box] = await Promise.all([page.waitForEvent('dialog', (box) => box.type() === 'alert'), act()]);
  return box.message();
}

/**
 * Gives the cells in column order and doesn't wait: a row that isn't there yet gives an empty
 * list. Callers therefore wait for something on the page first.
 */
const cellsOf = (page: Page, text: string) =>
  page.locator('tbody tr', { hasText: text }).locator('td').allTextContents();

test('an administrator sees every account, and removes one only with a yes of his own and of the server', async () => {
  await register('eve@example.com', MARKUP);
  await register('nameless@example.com', '');
  const page = await newPage(admin);
  await page.goto('/admin#users');
  const bin = (email: string) => page.locator('tr', { hasText: email }).getByTitle('Delete user');
  await bin('eve@example.com').waitFor();
  // Cells 0 and 2 are passed over. The time of registration only has to end its date in a digit
  // before the clock, as in "5 14:07", so the test doesn't depend on the day.
  const [, name, , registered, login] = await cellsOf(page, 'eve@example.com');
  assert.deepEqual([name, login], [MARKUP, 'Never']);
  assert.match(registered!, /\d \d\d:\d\d/);
  assert.equal((await cellsOf(page, 'nameless@example.com'))[1], '-');

  const sent: string[] = [];
  page.on('request', (request) => sent.push(request.method()));
  // Taken off after one question, so that this "no" doesn't get in the way of the handler further
  // down that says yes to everything.
  page.once('dialog', async (question) => {
    assert.ok(question.message().startsWith('Are you sure you want to delete user "eve@example.com"?\n'));
    await question.dismiss();
  });
  await bin('eve@example.com').click();
  // A marker: a deletion sent in spite of the "no" would stand in the list before this GET.
  // Exactly one GET therefore shows that nothing else went out.
  await page.evaluate(() => fetch('/api/auth/me'));
  assert.deepEqual(sent, ['GET']);

  page.on('dialog', (box) => box.accept());
  const remove = (email: string) => toldAfter(page, () => bin(email).click());
  assert.equal(await remove(ADMIN.email), 'Cannot delete your own account');
  const asked = '**/api/admin/users/*';
  // Neither body is the JSON the page expects. The second comes with status 200, so the page may
  // not take the status alone for success.
  for (const failure of [
    { status: 502, body: 'Bad gateway' },
    { status: 200, body: 'Sign in to this network' },
  ]) {
    await page.route(asked, (route) => route.fulfill(failure));
    assert.equal(await remove('eve@example.com'), 'Failed to delete user');
    await page.unroute(asked);
  }
  assert.equal(await remove('eve@example.com'), 'User deleted successfully');
  await bin('eve@example.com').waitFor({ state: 'detached' });

  // Removes the account behind the page's back. Its row still stands in the table, so the click
  // reaches a server that no longer knows the id.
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
  const page = await newPage(admin);
  await page.goto('/admin#teams');
  // Pressed by keyboard and not clicked, because the steps below depend on where the focus goes:
  // the next Enter has to close the dialog, and the one after that has to open it again from this
  // button.
  const key = page.locator('tr', { hasText: name }).getByRole('button', { name: 'View Members' });
  await key.press('Enter');
  const dialog = page.getByRole('dialog');
  await dialog.waitFor();
  assert.deepEqual((await cellsOf(page, name)).slice(1, 4), [name, 'ann', '2']);
  assert.equal(await dialog.getByRole('heading').textContent(), `${name} - Members`);
  const people = await dialog
    .locator('li')
    .evaluateAll((rows) =>
      rows.map((row) => [...row.querySelectorAll('b, small, span')].map((part) => part.textContent)),
    );
  // Ben registered with an empty name, so his address stands in its place.
  assert.deepEqual(people, [
    ['ann', 'ann@example.com', 'Owner'],
    ['ben@example.com', 'ben@example.com', 'Member'],
  ]);
  await page.keyboard.press('Enter');
  await dialog.waitFor({ state: 'hidden' });

  // Nobody takes a list that can't be read for an empty one.
  const refused = { status: 500, json: { error: 'database is locked' } };
  // Matches the list of members and the list of teams, but not the page itself, whose address has
  // "admin#teams" and no slash. The route outlives the reload below, which is how the second
  // message comes about.
  await page.route(/members$|admin\/teams$/, (route) => route.fulfill(refused));
  page.on('dialog', (box) => box.accept());
  assert.equal(await toldAfter(page, () => page.keyboard.press('Enter')), 'Failed to load team members');
  await page.reload();
  await page.getByText('Failed to load teams').waitFor();
});

test('a page without a mail desk shows administrators the contact messages in a table', async () => {
  const db = openSecondConnection(join(server.folder, 'dist/app/database.sqlite'));
  db.prepare('INSERT INTO contacts (name, email, message) VALUES (?, ?, ?)').run(MARKUP, 'eve@example.com', MARKUP);
  db.close();
  // Has just the elements the script fills. Served under the test server's own address, so that
  // the script and its requests reach that server with the visitor's cookie.
  const body = `<p id="stats"></p><p id="unreadContacts"></p><table><tbody id="contactsBody"></tbody></table>
    <script src="/js/adminManager.js"></script>`;
  const openTable = async (headers: { Cookie: string }) => {
    const page = await newPage(headers);
    await page.route('/messages', (route) => route.fulfill({ contentType: 'text/html; charset=utf-8', body }));
    await page.goto('/messages');
    return page;
  };
  const page = await openTable(admin);
  const unread = page.locator('#unreadContacts');
  await unread.getByText('1').waitFor();
  assert.deepEqual((await cellsOf(page, 'eve@example.com')).slice(1, 4), [MARKUP, 'eve@example.com', MARKUP]);
  await page.getByRole('button', { name: 'Mark Read' }).click();
  await unread.getByText('0').waitFor();
  // Without the exact match "Read" would also be found inside "Mark Read" or "Unread", and the
  // wait could end before anything had changed.
  await page.getByRole('cell', { name: 'Read', exact: true }).waitFor();

  const stranger = await openTable((await registerAccount(server.url, 'carl@example.com')).headers);
  await stranger.waitForURL('/login');
});
