/*
 * Tries the signed-in workspace in a real browser against one test server: sign-in, sidebar,
 * teams, account, visitors' messages, team chat and the layout at several widths. The server, the
 * browser, the administrator and ann are made once and shared, and the tests run one after another
 * on the same database, so what one leaves behind the later ones find. Whoever changes a password
 * or loses all teams is therefore an account of that test alone. Direct calls and statements to
 * the same server prepare data or confirm what the page shows.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import type { Browser, BrowserContextOptions, Page, Route } from 'playwright-core';
import { postJson, registerAccount, signInAdmin, type TestAccount, WITH_ADMIN } from '../support/accounts.ts';
import { databaseOf } from '../support/databaseOf.ts';
import { launchBrowser } from '../support/launchBrowser.ts';
import { openSignedIn } from '../support/openSignedIn.ts';
import { slowLine } from '../support/slowLine.ts';
import { startTestServer, type TestServer } from '../support/startTestServer.ts';

/**
 * Markup, quotes, an ampersand and letters written from right to left: wherever this name is
 * compared, the page has to show it as plain text, character for character.
 */
const NAME = '<b>قناة</b> "المرفأ" & Søn';

let server: TestServer;
let browser: Browser;
let admin: { Cookie: string };
let ann: TestAccount;
before(async () => {
  server = await startTestServer({ env: WITH_ADMIN });
  admin = await signInAdmin(server.url);
  ann = await registerAccount(server.url, 'ann@example.com');
  browser = await launchBrowser();
});
after(async () => {
  // Either may still be unset when the start failed halfway; without the question marks a second
  // error would come on top of the first.
  await browser?.close();
  await server?.stop();
});

/**
 * The options go to the browser context, so a test can choose colour scheme, time zone or language
 * for its own page.
 */
const open = (path: string, headers: { Cookie: string }, options?: BrowserContextOptions) =>
  openSignedIn(browser, server.url + path, headers, options);

/**
 * Sets up what the tests don't do through a view, such as a message with a fixed time or an
 * account without a team. The values are bound to the question marks of the statement, and the
 * connection is closed after this one run.
 */
function inDatabase(statement: string, ...values: unknown[]): void {
  const database = databaseOf(server);
  database.prepare(statement).run(...values);
  database.close();
}

const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click();
const rootClass = (page: Page) => page.evaluate<string>('document.documentElement.className.trim()');

test('who is not signed in comes to the sign-in before any view asks for something', async () => {
  const context = await browser.newContext();
  const page = await context.newPage();
  const asked: string[] = [];
  // Has to listen before the page is opened, as earlier requests would go unnoticed.
  page.on('request', (request) => asked.push(new URL(request.url()).pathname));
  await page.goto(`${server.url}/dashboard/teams`);
  await page.waitForURL('**/login');
  // Just the first call to the API is compared. A page that made none fails too, because an empty
  // list differs from the expected one.
  assert.deepEqual(asked.filter((path) => path.startsWith('/api/')).slice(0, 1), ['/api/auth/me']);
  assert.ok(!asked.includes('/api/teams'));
});

test('sidebar and colours stay as somebody chose them, and the menu leads out', async () => {
  const page = await open('/dashboard/settings', ann.headers, { colorScheme: 'dark' });
  const toggle = page.getByRole('button', { name: 'Toggle sidebar' });
  await page.getByText('ann@example.com').waitFor();
  assert.equal(await page.getByRole('link', { name: 'Users' }).count(), 0);
  assert.equal(await rootClass(page), 'dark');
  // Nothing has been chosen yet, so the page must follow the system from dark to light while it is
  // open.
  await page.emulateMedia({ colorScheme: 'light' });
  await page.waitForFunction(`document.documentElement.classList.contains('light')`);
  // Chosen while the system says light: if the page is dark after the reload, that can only come
  // from the stored choice.
  await press(page, 'Dark');
  await toggle.click();

  await page.reload();
  await toggle.waitFor();
  assert.equal(await rootClass(page), 'dark');
  // The narrow sidebar has no room for the address, so its absence shows that the toggle was
  // remembered.
  assert.equal(await page.getByText('ann@example.com').count(), 0);

  const menu = page.getByRole('button', { name: 'AN ann', exact: true });
  const way = page.getByRole('button', { name: 'Log out' });
  await menu.click();
  await way.waitFor();
  // The menu is closed in three ways, by its own button, by Escape and by a click elsewhere, and
  // has to be opened again before each next one.
  await menu.click();
  await way.waitFor({ state: 'detached' });
  await menu.press('Enter');
  await page.keyboard.press('Escape');
  await way.waitFor({ state: 'detached' });
  await page.keyboard.press('Enter'); // Escape led back to the menu's button
  await page.getByRole('heading', { name: 'Settings', exact: true }).click();
  await way.waitFor({ state: 'detached' });
  await menu.click();
  await way.click();
  await page.waitForURL('**/login');
  // A cookie that is gone and one that is left with an empty value both count as signed out.
  assert.equal((await page.context().cookies()).find(({ name }) => name === 'token')?.value ?? '', '');
});

test('somebody makes a team, switches to it, and finds its token and its members', async () => {
  const page = await open('/dashboard/teams', ann.headers);
  await press(page, '+ Create Team');
  // Typed without a click into the field, so the dialog must have put the focus there itself.
  await page.keyboard.type('   ');
  await page.keyboard.press('Enter'); // refused: the dialog waits for a name
  await page.getByLabel('Team Name').fill(NAME);
  await page.keyboard.press('Enter');
  const line = page.getByRole('listitem').filter({ hasText: NAME });
  assert.match((await line.textContent())!, /Owner/);
  await page.getByRole('dialog').waitFor({ state: 'hidden' });

  const former = page.getByRole('listitem').filter({ hasText: "ann's Team" });
  await former.getByRole('button').click();
  await page.waitForURL('**/dashboard/settings');
  const answer = await fetch(`${server.url}/api/teams`, { headers: ann.headers });
  const { teams } = (await answer.json()) as { teams: { name: string; broadcast_token: string }[] };
  // The token is taken from the API, so that the field and the session storage are compared with
  // what the server holds and not just with each other.
  const { broadcast_token } = teams.find(({ name }) => name === "ann's Team")!;
  await page.getByText("ann's Team").waitFor();
  assert.equal(await page.getByLabel('Team Token').inputValue(), broadcast_token);
  assert.equal(await page.evaluate(`sessionStorage.getItem('activeTeamToken')`), broadcast_token);

  await page.getByRole('link', { name: 'Torva' }).click();
  await page.getByText('You have 2 teams').waitFor();
  // The new team has to come first. Its name and count run together because textContent puts
  // nothing between elements.
  const [first] = await page.getByRole('listitem').filter({ hasText: 'member' }).allTextContents();
  assert.equal(first, `${NAME}1 member`);
  assert.match(await page.getByRole('main').innerText(), /Welcome to Torva\s+ann\s+Your Teams/);
});

test('somebody corrects the own name and the password, and hears what is refused', async () => {
  // An account of its own, as the changed password would get in the way of tests that share ann.
  const ben = await registerAccount(server.url, 'ben@example.com', 'first password');
  const page = await open('/dashboard/account', ben.headers);
  const says = (words: string) => page.getByRole('status').getByText(words).waitFor();
  await page.getByLabel('Name', { exact: true }).fill(NAME);
  await press(page, 'Save Changes');
  await says('Profile updated successfully!');
  await page.getByLabel('Email').fill('other@example.com');
  await press(page, 'Save Changes');
  await page.locator('.alert-error').waitFor();

  // Fills all three fields each time, so that no attempt depends on what the one before left in
  // them.
  const change = async (old: string, next: string, again: string) => {
    await page.getByLabel('Current Password').fill(old);
    await page.getByLabel('New Password', { exact: true }).fill(next);
    await page.getByLabel('Confirm New Password').fill(again);
    await press(page, 'Change Password');
  };
  // Both are too short and they differ as well: the difference has to be reported first.
  await change('first password', 'short', 'shorter');
  await says('New passwords do not match');
  // Seven characters with the space, one fewer than the least that is accepted.
  await change('first password', 'seven 7', 'seven 7');
  await says('Password must be at least 8 characters');
  await change('wrong', 'second password', 'second password');
  await says('Current password is incorrect');
  await change('first password', 'second password', 'second password');
  await says('Password changed successfully!');
  assert.equal(await page.getByLabel('Current Password').inputValue(), '');
  const signIn = { email: ben.email, password: 'second password' };
  // Signs in with the former address too, which shows that the refused change of it was not
  // stored.
  assert.equal((await postJson(`${server.url}/api/auth/login`, signIn)).status, 200);

  await page.reload();
  assert.equal(await page.getByLabel('Name', { exact: true }).inputValue(), NAME);
});

test("an administrator reads the visitors' messages, at the hour of the own clock", async () => {
  const write = 'INSERT INTO contacts (name, email, message, created_at) VALUES (?, ?, ?, ?)';
  // The stored time counts as UTC. Tokyo is nine hours ahead, so 23:30 on 1 March becomes 08:30 on
  // 2 March, and en-GB writes the day first: 02/03/2026 08:30.
  inDatabase(write, NAME, 'visitor@example.com', 'Two studios\n  share one switcher.', '2026-03-01 23:30:00');
  // Stays unread, so that the count goes from 2 to 1 and not to nothing.
  inDatabase(write, 'Somebody', 'later@example.com', 'Hello', '2026-03-02 00:30:00');
  const page = await open('/dashboard/home', admin, { timezoneId: 'Asia/Tokyo', locale: 'en-GB' });
  const unread = (count: number) => page.getByText(`${count} Unread Messages`).waitFor();
  await unread(2);
  await page.getByRole('link', { name: 'Contacts' }).click();
  const letter = page.getByRole('main').locator('section', { hasText: 'visitor@example.com' });
  assert.match(await letter.innerText(), /02\/03\/2026 08:30/);
  // innerText gives what is rendered: the line break and the two spaces survive only if the page's
  // style preserves them.
  assert.ok((await letter.innerText()).includes('Two studios\n  share one switcher.'));
  await letter.getByRole('heading', { name: NAME }).waitFor();
  await letter.getByRole('button', { name: 'Mark as Read' }).click();
  await unread(1);
  // count() doesn't wait, but the lower number of unread messages has already appeared by now.
  assert.equal(await letter.getByRole('button').count(), 0);

  await page.getByRole('link', { name: 'Users' }).click();
  const row = page.getByRole('row', { name: 'ann@example.com' });
  assert.match((await row.textContent())!, /annann@example\.com\d\d\/\d\d\/\d{4} \d\d:\d\d/);

  // Two messages exist, yet somebody who is no administrator must get an empty list.
  const refused = await open('/dashboard/contacts', ann.headers);
  await refused.getByText('No contact messages yet.').waitFor();
});

test('a team writes to each other from every view', async () => {
  const cleo = await registerAccount(server.url, 'cleo@example.com');
  const made = await postJson(`${server.url}/api/teams`, { name: 'Crew' }, cleo.headers);
  const { team } = (await made.json()) as { team: { id: number } };
  await postJson(`${server.url}/api/teams/${team.id}/members/add`, { email: ann.email }, cleo.headers);
  // The chat belongs to the active team. Ann has to switch to Crew, while cleo never does: the
  // test relies on a new team being active at once for whoever made it.
  await postJson(`${server.url}/api/teams/switch/${team.id}`, {}, ann.headers);

  const page = await open('/dashboard/controller', cleo.headers);
  const input = page.getByPlaceholder('Type a message...');
  await press(page, 'Team Chat');
  await page.getByText('No messages yet.').waitFor();
  await page.keyboard.type('   ');
  await page.keyboard.press('Enter'); // nothing to send
  // The handler is the promise's own resolver, so the message is stopped on its way until
  // continue() is called below. A promise settles once, so a second matching request would stay
  // stuck.
  const held = new Promise<Route>((hold) => page.route('**/api/message/team', hold));
  await input.fill(`  ${NAME}  `);
  await page.keyboard.press('Enter');
  const sending = await held;
  // Typed while the first message is still under way: its answer must not empty the field again.
  await input.fill('the next one');
  await sending.continue();
  await page.getByRole('listitem').getByText(NAME, { exact: true }).waitFor();
  // Exactly one entry, without the spaces around it. A message that was shown twice would fail
  // here.
  assert.deepEqual(await page.getByRole('listitem').filter({ hasText: /^Me/ }).allTextContents(), [`Me${NAME}`]);
  assert.equal(await input.inputValue(), 'the next one');
  await press(page, 'Close');
  await press(page, 'Team Chat');
  assert.equal(await input.inputValue(), 'the next one');

  const other = await open('/dashboard/teams', ann.headers);
  await press(other, 'Team Chat');
  await other
    .getByRole('listitem')
    .filter({ hasText: `cleo@example.com${NAME}` })
    .waitFor();

  // Dismissing has to come first, since accepting leaves no message whose survival could be
  // checked.
  for (const answer of ['dismiss', 'accept'] as const) {
    const asked = other.waitForEvent('dialog');
    // Registered before the click, because an open question blocks the page and the click would
    // not finish.
    other.once('dialog', (question) => question[answer]());
    await press(other, 'Clear');
    assert.equal((await asked).message(), 'Clear this chat for everybody in the team?');
    await other
      .getByRole('region', { name: 'Team Chat' })
      .getByText(answer === 'accept' ? 'No messages yet.' : NAME)
      .waitFor();
  }
  // The other page did the clearing; loading this one anew shows that the server has forgotten the
  // messages too.
  await page.reload();
  await press(page, 'Team Chat');
  await page.getByText('No messages yet.').waitFor();

  // Takes from cleo both the active team and every membership, so that the server has no team left
  // to answer with.
  inDatabase('UPDATE users SET active_team_id = NULL WHERE id = ?', cleo.id);
  inDatabase('DELETE FROM team_members WHERE user_id = ?', cleo.id);
  const answered = page.waitForResponse('**/api/teams/active');
  await page.reload();
  assert.equal((await answered).status(), 404);
  assert.equal(await page.getByRole('button', { name: 'Team Chat' }).count(), 0);
});

test('a message stays in the chat when the earlier ones come after it', async () => {
  const dora = await registerAccount(server.url, 'dora@example.com');
  const page = await openSignedIn(browser, `${server.url}/dashboard/teams`, dora.headers, {
    prepare: (opened) => slowLine(opened, '**/api/message/team?*'),
  });
  const earlier = page.waitForResponse('**/api/message/team?*');
  await press(page, 'Team Chat');
  await page.keyboard.type('Hello');
  await page.keyboard.press('Enter');
  await (await earlier).finished();
  // Gives the page one frame to draw the list that came late. Without it the next line might still
  // see the state before, and miss that the list had replaced the new message.
  await page.evaluate('new Promise(requestAnimationFrame)');
  await page.getByRole('listitem').getByText('Hello').waitFor();
  await page.context().close();
});

test('addresses of former versions lead to the workspace', async () => {
  // Without manual, fetch would follow the redirect and its target could not be read from the
  // header.
  const answer = await fetch(`${server.url}/dashboard/v2/teams`, { redirect: 'manual' });
  assert.equal(answer.headers.get('location'), '/dashboard');
});

test('every view fits on every screen, by day and by night, and asks nobody else for anything', async () => {
  // The administrator, because the users and contacts views are among those visited.
  const page = await open('/dashboard/home', admin);
  const problems: string[] = [];
  page.on('pageerror', (error) => problems.push(String(error)));
  page.on('request', (request) => {
    // Addresses with data: and blob: carry content of the page itself and reach no other host.
    if (!/^(data|blob):/.test(request.url()) && !request.url().startsWith(server.url)) problems.push(request.url());
  });
  // The last one belongs to no view, and even there the frame with the chat button must appear.
  for (const view of ['home', 'teams', 'users', 'contacts', 'account', 'settings', 'controller', 'nothing/here']) {
    await page.setViewportSize({ width: 360, height: 640 });
    // Odd lengths are shown dark and even ones light: teams has 5 letters and is dark, home has 4
    // and is light.
    await page.emulateMedia({ colorScheme: view.length % 2 ? 'dark' : 'light' });
    await page.goto(`${server.url}/dashboard/${view}`, { waitUntil: 'networkidle' });
    await page.getByRole('button', { name: 'Team Chat' }).waitFor();
    for (const width of [360, 940, 1366, 1920]) {
      await page.setViewportSize({ width, height: 768 });
      // Above zero, the page could be scrolled sideways. The width changes without a reload, so
      // the layout has to adapt while it is open.
      const excess = await page.evaluate<number>('document.documentElement.scrollWidth - innerWidth');
      if (excess > 0) problems.push(`${view} at ${width}: ${excess} pixels too wide`);
    }
  }
  // Compared once at the end, so that a failure lists every problem of all views and widths
  // together.
  assert.deepEqual(problems, []);
});
