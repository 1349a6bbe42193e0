/*
 * Starts a desktop with its website, registers an account and a team from a browser page, signs in
 * on the desktop and checks that a graphic played there appears at the team's address. The
 * visitor's page first acts for the newcomer and later watches the output. The steps build on one
 * another: the account comes before the sign-in, the team before its broadcast, and the output
 * listens before the graphic is played.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { Browser, Page } from 'playwright-core';
import { launchBrowser } from './support/launchBrowser.ts';
import { makeSpeakingBrowser, pageAt, windowsOf } from './support/speakingBrowser.ts';
import { freePort, startDesktop, type WholeDesktop } from './support/wholeDesktop.ts';

// What somebody new does after `npm start`, with the website in one browser and the desktop's windows beside it.
const home = mkdtempSync(join(tmpdir(), 'torva-home-'));
let desktop: WholeDesktop | undefined;
let browser: Browser | undefined;
// Either may be undefined, when the test is skipped or a start fails, and the folder is removed
// all the same.
after(async () => {
  await browser?.close();
  await desktop?.stop();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

const newcomer = { email: 'newcomer@example.com', password: 'harbour lights', name: 'Ada' };

async function signInOnDesktop(signIn: Page, website: string): Promise<void> {
  // The link proves that the sign-in page refers to the very website where the account was made.
  await signIn.getByRole('link', { name: website }).waitFor();
  await signIn.getByLabel('E-mail').fill(newcomer.email);
  await signIn.getByLabel('Password').fill(newcomer.password);
  await signIn.getByRole('button', { name: 'Sign in' }).click();
}

/** Done when the page hears what its team puts on air. */
async function openOutput(page: Page, address: string): Promise<void> {
  const isLive = ({ payload }: { payload: string | Buffer }) => /broadcast:status.*true/.test(String(payload));
  // Starts waiting before the page is opened, because a socket that opens during loading would
  // otherwise be missed.
  const live = page.waitForEvent('websocket').then((socket) => socket.waitForEvent('framereceived', isLive));
  await page.goto(address);
  await live;
}

test('a newcomer registers on the website, signs in on the desktop, and the team’s address shows what is on air', {
  skip: process.platform === 'win32',
}, async () => {
  const [PORT, windows] = [await freePort(), await freePort()];
  desktop = startDesktop(home, { PORT, TORVA_BROWSER: makeSpeakingBrowser(home, windows) });
  const [, website] = await desktop.says(/The website, for accounts and teams, is at (\S+)/);
  browser = await launchBrowser();
  const visitor = await browser.newPage();
  await visitor.goto(`${website}/controller`);
  assert.equal(new URL(visitor.url()).origin, website);
  // Runs `fetch` inside the page, so the cookie set by registering goes along when the team is
  // created.
  const post = (path: string, body: object) =>
    visitor.evaluate(
      async ([path, body]) => {
        const headers = { 'Content-Type': 'application/json' };
        return (await fetch(path!, { method: 'POST', headers, body: body! })).status;
      },
      [path, JSON.stringify(body)],
    );
  assert.equal(await post('/api/auth/register', newcomer), 200);
  assert.equal(await post('/api/teams', { name: 'Harbour' }), 200);

  await desktop.says(/Native output streams started/);
  const shell = await windowsOf(windows);
  // Signing out brings up the sign-in page, where the new account can be entered.
  await (await pageAt(shell, '/controller')).evaluate('void torvaDesktop.signOut()');
  await signInOnDesktop(await pageAt(shell, '/sign-in.html'), website!);
  const controller = await pageAt(shell, '/controller');
  await controller.getByRole('switch', { name: 'Team broadcast off' }).click();
  // The switch tells its state by its name, so the new name confirms that the broadcast is on.
  await controller.getByRole('switch', { name: 'On air for Harbour too' }).waitFor();
  const address = await controller.evaluate<string>(`torvaDesktop.getTeamBroadcastInfo().then(
    ({ publicBaseUrl, team }) => publicBaseUrl + '/render1?token=' + team.broadcast_token)`);
  await openOutput(visitor, address);
  await controller.getByRole('button', { name: 'Lower third', exact: true }).click();
  // Typing goes to whatever has the focus, so the field must have it first.
  await controller.getByLabel('Name', { exact: true }).and(controller.locator(':focus')).waitFor();
  await controller.keyboard.type('Ada Example');
  await controller.keyboard.press('F1');
  await visitor.frameLocator('iframe').getByText('Ada Example').waitFor();
  await shell.close();
});
