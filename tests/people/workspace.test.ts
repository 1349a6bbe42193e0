/*
 * Walks through the workspace as its users do: signing in and out, teams and invitations,
 * passwords and recovery codes, and finding the desktop app. Each test registers people of its own
 * on the one shared server and opens their pages with the session that registering gave them. What
 * isn't under test is prepared through the API, while the result is read from the page, the
 * clipboard or an output. Most steps wait for a text or a message before the next one, as the page
 * works on by itself after a click.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import type { Browser, Locator, Page } from 'playwright-core';
import { postJson, registerAccount, type TestAccount } from '../support/accounts.ts';
import { hearsHub } from '../support/hearsHub.ts';
import { launchBrowser } from '../support/launchBrowser.ts';
import { openSignedIn } from '../support/openSignedIn.ts';
import { startTestServer, type TestServer } from '../support/startTestServer.ts';
import { toldAfter } from '../support/toldAfter.ts';

/**
 * Used as the name of a team and of a person. It comes out unchanged only where the page treats it
 * as text and not as HTML.
 */
const MARKUP = `<img src=x onerror=alert(1)> "It's"  \\ قناة & 東京`;

let server: TestServer;
let browser: Browser;
before(async () => {
  server = await startTestServer();
  browser = await launchBrowser();
});
after(async () => {
  await browser?.close();
  await server?.stop();
});

const openWorkspace = ({ headers }: TestAccount, options?: Parameters<typeof openSignedIn>[3]) =>
  openSignedIn(browser, `${server.url}/dashboard`, headers, options);

/**
 * Exact, because Playwright otherwise accepts each name that contains the words, and a click fails
 * when it finds more than one.
 */
const key = (page: Page, name: string) => page.getByRole('button', { name, exact: true });

test('whoever is not signed in is led to the sign-in page, on the same port', async () => {
  // A page made this way has a context of its own and thus no cookies of anybody who is signed in.
  const visitor = await browser.newPage();
  await visitor.goto(`${server.url}/dashboard`);
  await visitor.waitForURL(`${server.url}/login`);

  const page = await openWorkspace(await registerAccount(server.url, 'leaving@example.com'));
  await page.locator('#accountEmail').getByText('leaving@example.com').waitFor();
  await key(page, 'Log Out').click();
  await page.waitForURL(`${server.url}/login`);
  // Asks for the workspace again, to see that the session has ended and that logging out did more
  // than change the address.
  await page.goto(`${server.url}/dashboard`);
  await page.waitForURL(`${server.url}/login`);
});

test('what a key needs a script for waits, disabled, until that has come', async () => {
  // With scripts turned off the page stays as the server sent it, which holds on to a moment that
  // is otherwise over too soon to look at.
  const page = await openWorkspace(await registerAccount(server.url, 'slow@example.com'), { javaScriptEnabled: false });
  for (const name of ['Log Out', 'Change password', 'Recovery access code', 'Create team'])
    assert.ok(await key(page, name).isDisabled(), name);
  await page.goto(`${server.url}/contact`);
  assert.ok(await key(page, 'Send message →').isDisabled());
  // The session goes first, as the sign-in page is meant for somebody without one.
  await page.context().clearCookies();
  await page.goto(`${server.url}/login`);
  for (const name of ['Log in →', 'Forgot password?']) assert.ok(await key(page, name).isDisabled(), name);
  await page.context().close();
});

test('a new team gets its people, and graphics at the addresses that are copied here', async () => {
  const ann = await registerAccount(server.url, 'ann@example.com');
  const benAccount = await registerAccount(server.url, 'ben@example.com');
  await postJson(`${server.url}/api/auth/register`, { email: 'eve@example.com', password: 'a secret', name: MARKUP });
  // The page needs leave to write to the clipboard, and this test to read from it.
  const page = await openWorkspace(ann, { permissions: ['clipboard-read', 'clipboard-write'] });

  await key(page, 'Create team').click();
  await page.getByPlaceholder('My Team').fill(MARKUP);
  assert.equal(await toldAfter(page, () => page.keyboard.press('Enter')), 'Team created successfully!');
  await page.locator('#teamList').getByText(MARKUP).click();
  await page.getByRole('dialog', { name: MARKUP }).waitFor();

  await key(page, 'Invite Member').click();
  await page.getByLabel('Email Address').fill('ben@example.com');
  await page.getByLabel('Role').selectOption('Admin');
  assert.equal(await toldAfter(page, () => key(page, 'Send Invitation').click()), 'Invitation sent successfully!');
  await page.getByText('Pending Invitations (1)').waitFor();
  // Opened only after the invitation was sent, so the workspace has it from the start.
  const ben = await openWorkspace(benAccount);
  // Set up before the click, because an open dialog holds up the page, and the click with it,
  // until it is answered. Dismissing turns down the switch, not the membership, as the next lines
  // show.
  const asked = ben.waitForEvent('dialog').then((question) => question.dismiss().then(() => question.message()));
  await key(ben, 'Accept').click();
  assert.equal(await asked, `You have joined ${MARKUP}! Switch to this team now?`);
  await ben.locator('#teamList').getByText(MARKUP).waitFor();
  await key(ben, 'Accept').waitFor({ state: 'detached' });

  // Opens the form anew each time and gives back what the page says, be it a refusal or a success.
  const add = async (email: string) => {
    await key(page, 'Add Existing User').click();
    await page.getByLabel('User Email').fill(email);
    return toldAfter(page, () => key(page, 'Add User').click());
  };
  assert.equal(
    await add('nobody@example.com'),
    'Failed to add user: User not found. They must have a Torva account first.',
  );
  assert.equal(await add('eve@example.com'), 'User added to team successfully!');
  // Ann, Ben through his invitation and Eve, who was added directly; the failed attempt before
  // must not count.
  await page.getByText('Members (3)').waitFor();
  const people = await page
    .locator('#members li')
    .evaluateAll((rows) => rows.map((row) => [...row.querySelectorAll('b, em')].map(({ textContent }) => textContent)));
  assert.deepEqual(people, [
    ['ann', 'Owner'],
    ['ben', 'Admin'],
    [MARKUP, 'Member'],
  ]);

  for (const output of ['1', '2']) {
    const said = await toldAfter(page, () => key(page, `Copy Render ${output} URL`).click());
    assert.equal(said, 'Broadcast URL copied to clipboard!');
    const address = await page.evaluate<string>('navigator.clipboard.readText()');
    // Has no session, so the copied address alone must be enough to show the graphic.
    const shown = await browser.newPage();
    // Starts listening before the page loads, or the connection could be made unnoticed.
    const connected = hearsHub(shown);
    await shown.goto(address);
    await connected;
    // Being connected isn't enough: the graphic is sent only once the page has also declared
    // itself ready.
    await shown.waitForFunction('window.__torvaReady');
    const graphic = { itemId: '1', template: 'RU3/RU3.html', f0: 'Ada Example', animation: 'animate-in' };
    // Goes to one output alone, so the graphic appears only if the key for output 1 or 2 copied
    // the address that belongs to it.
    await postJson(`${server.url}/api/update`, { ...graphic, renderTarget: output, broadcast: true }, ann.headers);
    await shown.frameLocator('#graphics iframe:not(.waiting)').getByText('Ada Example').first().waitFor();
    await shown.close();
  }

  // Ben became an administrator of the team by his invitation, which lets him rename it but not
  // delete it.
  const ofBen = await openWorkspace(benAccount);
  await ofBen.locator('#teamList').getByText(MARKUP).click();
  // `isVisible` answers at once, without waiting, so the dialog has to be filled before the keys
  // are looked for.
  await ofBen.getByText('Members (3)').waitFor();
  assert.equal(await key(ofBen, 'Delete Team').isVisible(), false);
  assert.equal(await key(ofBen, 'Rename Team').isVisible(), true);
});

test('a team is switched to, renamed, rid of people and invitations, and deleted', async () => {
  const fay = await registerAccount(server.url, 'fay@example.com');
  await registerAccount(server.url, 'gus@example.com');
  const ask = (path: string, body: object) => postJson(`${server.url}/api/teams${path}`, body, fay.headers);
  const { team } = (await (await ask('', { name: 'Late News' })).json()) as { team: Record<string, string> };
  await ask(`/${team.id}/members/add`, { email: 'gus@example.com' });
  // Nobody has registered this address, so it stays an invitation that can be cancelled below.
  await ask(`/${team.id}/members/invite`, { email: 'hal@example.com' });
  const page = await openWorkspace(fay);
  const teams = page.locator('#teamList');
  const active = page.locator('.active-team');
  // Looks for the button inside the dialog only, since the one that opened it may have the same
  // name, as with `Delete Team`.
  const confirm = (name: string) =>
    toldAfter(page, () => page.getByRole('alertdialog').getByRole('button', { name }).click());

  // Making `Late News` also switched to it, so the first team is the one that offers `Switch`.
  await teams.locator('li', { hasText: "fay's Team" }).getByRole('button', { name: 'Switch' }).click();
  await page.getByText("You are now using fay's Team.").waitFor();
  await key(page, 'OK').click();
  await active.getByText("fay's Team").waitFor();
  await teams.locator('li', { hasText: 'Late News' }).getByRole('button', { name: 'Switch' }).click();
  await page.getByText('You are now using Late News.').waitFor();
  await key(page, 'OK').click();
  // The token kept for this tab has to follow the switch, or the page would go on working for the
  // team before.
  assert.equal(await page.evaluate('sessionStorage.activeTeamToken'), team.broadcast_token);

  await teams.locator('li', { hasText: 'Late News' }).getByRole('button', { name: 'Edit' }).click();
  // This must be the only such button: if the owner had one too, the click would fail for finding
  // two.
  await page.locator('#members').getByRole('button', { name: 'Remove' }).click();
  assert.equal(await confirm('Remove'), 'Member removed successfully!');
  await page.getByText('Members (1)').waitFor();
  await page.locator('#invitations').getByRole('button', { name: 'Cancel' }).click();
  assert.equal(await confirm('Yes, Cancel It'), 'Invitation cancelled successfully!');
  await page.getByText('Pending Invitations').waitFor({ state: 'hidden' });
  await key(page, 'Rename Team').click();
  // Typed without a click, so `Rename Team` has to put the focus into its field.
  await page.keyboard.type(MARKUP);
  assert.equal(await toldAfter(page, () => page.keyboard.press('Enter')), 'Team renamed successfully!');
  await page.getByRole('dialog', { name: MARKUP }).waitFor();
  // The new name has to reach the display of the active team as well, without a reload.
  await active.getByText(MARKUP).waitFor();

  const remove = async () => {
    await key(page, 'Delete Team').click();
    return confirm('Delete Team');
  };
  assert.equal(await remove(), 'Team deleted successfully!');
  // The deleted team was the active one, so the remaining one has to take its place.
  await active.getByText("fay's Team").waitFor();
  assert.equal(await teams.locator('li').count(), 1);
  await teams.getByText("fay's Team").click();
  // The page offers the deletion even for the last team; the refusal comes afterwards, as a
  // message.
  assert.equal(await remove(), 'Failed to delete team: Cannot delete your only team');
});

test("whoever is invited before having an account comes from the link to the team's output, on a phone", async () => {
  const ivy = await registerAccount(server.url, 'ivy@example.com');
  const ask = (path: string, body: object) => postJson(`${server.url}/api/teams${path}`, body, ivy.headers);
  const { team } = (await (await ask('', { name: 'Regatta' })).json()) as { team: { id: number } };
  await ask(`/${team.id}/members/invite`, { email: 'jon@example.com' });
  const page = await openWorkspace(ivy, { permissions: ['clipboard-read', 'clipboard-write'] });
  await page.locator('#teamList').getByText('Regatta').click();
  assert.equal(await toldAfter(page, () => key(page, 'Copy link').click()), 'Invitation link copied to clipboard!');
  const link = (await page.evaluate('navigator.clipboard.readText()')) as string;
  await page.getByText('Its invitation links open here only').waitFor();

  const phone = { viewport: { width: 390, height: 844 }, isMobile: true, hasTouch: true };
  // A new context, so Jon has neither a session nor anything else from Ivy's browser.
  const jon = await (await browser.newContext(phone)).newPage();
  /** Without scrolling. */
  const sees = async (part: Locator) => {
    // `boundingBox` measures from the top of the viewport. A key of 50 pixels at 800 ends at 850
    // and fails, as the phone is 844 high; at 790 it ends at 840 and passes.
    await part.waitFor();
    const { y, height } = (await part.boundingBox())!;
    assert.ok(y >= 0 && y + height <= phone.viewport.height, `${part} lies at ${y}`);
  };
  await jon.goto(link);
  // Not signed in, so the link leads here first. The invitation has to survive this and the change
  // to the page for new accounts.
  await jon.waitForURL('**/login');
  await sees(jon.getByText('You are invited to a team.'));
  await sees(key(jon, 'Log in →'));
  await jon.getByRole('link', { name: 'create an account', exact: true }).click();
  await sees(jon.getByText('You are invited to a team.'));
  await sees(key(jon, 'Create test account →'));
  // The address comes from the invitation; nobody has typed it.
  assert.equal(await jon.getByLabel('Work email').inputValue(), 'jon@example.com');
  await jon.getByLabel('Password').fill('correct horse');
  await key(jon, 'Create test account →').click();
  await jon.getByRole('button', { name: 'No, download the code' }).click();
  await jon.getByRole('button', { name: 'Continue to Dashboard' }).click();
  await sees(jon.getByText('You are invited by ivy'));
  await sees(key(jon, 'Accept'));
  // From here on each dialog gets a yes: the one about declining, and later the one that asks
  // whether to switch to the joined team.
  jon.on('dialog', (question) => question.accept());
  await key(jon, 'Decline').click();
  await key(jon, 'Decline').waitFor({ state: 'detached' });
  // Declining just now is no reason for the notice about a useless link; that is for whoever comes
  // back with the link, as below.
  assert.equal(await jon.locator('#uselessInvitation').isVisible(), false);
  await jon.goto(link);
  await jon.getByText('The invitation of this link has been answered').waitFor();

  // A declined invitation doesn't stand in the way of a new one. The open page isn't reloaded, so
  // it has to learn of it by itself before `Accept` can be clicked.
  await ask(`/${team.id}/members/invite`, { email: 'jon@example.com' });
  await key(jon, 'Accept').click();
  await jon.getByText('You are now using Regatta.').waitFor();
  // More than one key may have this name for the moment, hence `last()`. After `Close` the plain
  // search has to find exactly one.
  await key(jon, 'See its outputs').last().click();
  await key(jon, 'Close').click();
  await key(jon, 'See its outputs').click(); // in the workspace it stays
  // Waits from before the click, as the new page could otherwise open before anybody listens.
  const opened = jon.context().waitForEvent('page');
  await key(jon, 'Open Render 1 URL').click();
  const output = await opened;
  const connected = hearsHub(output);
  await output.reload(); // or it may have connected before anybody looked
  await connected;
  await output.waitForFunction('window.__torvaReady');
  const graphic = { itemId: '1', template: 'RU3/RU3.html', f0: 'Ivy Example', animation: 'animate-in' };
  // Sent with Ivy's session and seen on the output that Jon opened, so both work with the same
  // team.
  await postJson(`${server.url}/api/update`, { ...graphic, renderTarget: '1', broadcast: true }, ivy.headers);
  await output.frameLocator('#graphics iframe:not(.waiting)').getByText('Ivy Example').first().waitFor();
});

test('a changed password and a new recovery code are the ones that sign in', async () => {
  const cas = await registerAccount(server.url, 'cas@example.com', 'the old one');
  const page = await openWorkspace(cas);
  await key(page, 'Change password').click();
  // Fills in all three fields each time, so nothing left from the attempt before plays a part. The
  // new password is the same in each; only the old one and the repetition vary.
  const change = async (old: string, repeated: string) => {
    await page.getByLabel('Current Password').fill(old);
    await page.getByLabel('New Password', { exact: true }).fill('the new one');
    await page.getByLabel('Confirm New Password').fill(repeated);
    await page.keyboard.press('Enter');
  };
  // The old password is right here and only the repetition differs; in the next attempt it is the
  // other way round. So each message has one possible cause.
  await change('the old one', 'another one');
  await page.getByText('New passwords do not match').waitFor();
  await change('a wrong one', 'the new one');
  await page.getByText('Current password is incorrect').waitFor();
  await change('the old one', 'the new one');
  await page.getByText('Password changed successfully!').waitFor({ state: 'attached' }); // soon its dialog closes
  await page.getByRole('dialog').waitFor({ state: 'hidden' });

  await key(page, 'Recovery access code').click();
  // closed too early: the former code is void by then, so this one has to be seen
  await page.route('**/api/auth/recovery-code', async (route) => {
    // Pressed while the request is held back, so at this moment the page is waiting for its code.
    // Only then does the request go on, and the dialog must still be there to show the answer.
    await key(page, 'Cancel').click();
    await route.continue();
  });
  await key(page, 'Generate and show new code').click();
  await page.getByText('No scheduled expiry · single use').waitFor();
  const recovery_code = await page.locator('#recoveryCode').textContent();
  await key(page, 'Cancel').click();
  // Closing must also take the code out of the document, not just out of sight.
  assert.equal(await page.locator('#recoveryCode').textContent(), '');

  const statusOf = async (path: string, secret: object) =>
    (await postJson(`${server.url}/api/auth/${path}`, { email: cas.email, ...secret })).status;
  // The sign-ins go past the page, straight to the server, to see which secrets really count now.
  assert.equal(await statusOf('login', { password: 'the old one' }), 401);
  assert.equal(await statusOf('login', { password: 'the new one' }), 200);
  assert.equal(await statusOf('recovery-login', { recovery_code }), 200);
  // The very same code once more: it was used up by the sign-in before.
  assert.equal(await statusOf('recovery-login', { recovery_code }), 401);
});

test('the desktop app is found also on a later port, and opened on macOS and Windows', async () => {
  const account = await registerAccount(server.url, 'dan@example.com');
  // A second server, run as the desktop app runs it, gives genuine answers to the page's search.
  const desktop = await startTestServer({ desktop: true });
  /** Nothing runs on the app's ports but what `answers`, and no answer is too late. */
  const studioOn = (answers: number | null) => async (page: Page) => {
    await page.clock.install({ time: 0 });
    // The clock of the page stands still at 3,600,000 ms, an hour after its start, so a time limit
    // set by the page's own timers doesn't run out however slow the machine is.
    await page.clock.pauseAt(3_600_000);
    await page.route(/torva-probe/, async (route) => {
      const { port, pathname } = new URL(route.request().url());
      // `null` equals no number, so then each attempt is cut off as if nothing were listening.
      // With 9158 just the requests to that port get through.
      if (Number(port) !== answers) return route.abort();
      // Fetches the same path from the desktop server, whichever port that has, and hands the
      // answer over as if it came from the port asked.
      await route.fulfill({ response: await route.fetch({ url: desktop.url + pathname }) });
    });
  };
  const userAgents = {
    mac: 'Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7)',
    windows: 'Mozilla/5.0 (Windows NT 10.0; Win64; x64)',
  };
  for (const [platform, userAgent] of Object.entries(userAgents)) {
    // Attempts at other ports fail, so the page must not give up at the first one that doesn't
    // answer.
    const page = await openWorkspace(account, { userAgent, prepare: studioOn(9158) });
    await page.getByText('Torva Studio is running on this device').waitFor();
    const card = page.locator('.recommended');
    assert.equal(await card.getAttribute('data-platform'), platform);
    const link = card.getByRole('link', { name: 'Open Torva Studio' });
    // Only read and not followed, since opening it would need an app on this machine that knows
    // `torva:`.
    assert.equal(await link.getAttribute('href'), 'torva://open/controller');
    await card.getByRole('link', { name: 'Download' }).waitFor();
    await page.close();
  }
  // Nothing answers now. The page can't tell whether the app is missing or merely not running, so
  // it has to offer a way to open it all the same.
  const page = await openWorkspace(account, { userAgent: userAgents.mac, prepare: studioOn(null) });
  await page.getByText('Already installed? Start Torva and choose Open.').waitFor();
  await page.getByRole('link', { name: 'Open installed app' }).waitFor();
  await desktop.stop();
});
