import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { Browser, Page } from 'playwright-core';
import { registerAccount } from '../support/accounts.ts';
import { keepOnAir, pressKey } from '../support/atController.ts';
import { launchBrowser } from '../support/launchBrowser.ts';
import { makeSpeakingBrowser, pageAt, windowsOf } from '../support/speakingBrowser.ts';
import { freePort, startDesktop, type WholeDesktop } from '../support/wholeDesktop.ts';

// What somebody new does after `npm start`, with the website in one browser and the desktop's windows beside it.
const home = mkdtempSync(join(tmpdir(), 'torva-home-'));
let desktop: WholeDesktop | undefined;
let browser: Browser | undefined;
after(async () => {
  await browser?.close();
  await desktop?.stop();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

const PORT = await freePort();
const EMAIL = 'newcomer@example.com';
const PASSWORD = 'harbour lights';
const key = (page: Page, name: string) => page.getByRole('button', { name, exact: true });

/** Its keys do nothing, and its forms something else, until all of a page is loaded. */
const loaded = (page: Page, address: string) => page.waitForURL((url) => url.href.startsWith(address));

async function register(page: Page, website: string): Promise<void> {
  await loaded(page, website);
  await page.getByRole('link', { name: 'Test Torva' }).first().click();
  await loaded(page, new URL('/register', website).href);
  await page.getByLabel('Work email').fill(EMAIL);
  await page.getByLabel('Password').fill(PASSWORD);
  await page.keyboard.press('Enter');
  await key(page, 'Yes, download a backup').click();
  await page.getByRole('button', { name: 'Continue to Dashboard' }).click();
  await loaded(page, new URL('/dashboard', website).href);
}

/** Gives the address that the workspace has for the team's first output. */
async function createTeam(page: Page, name: string): Promise<string> {
  page.once('dialog', (told) => told.accept());
  await key(page, 'Create team').click();
  await page.getByPlaceholder('My Team').fill(name);
  await page.keyboard.press('Enter');
  await page.locator('#teamList').getByText(name).click();
  await page.getByRole('dialog', { name }).waitFor();
  return page.getByLabel('Render 1 URL', { exact: true }).inputValue();
}

async function signIn(page: Page, website: string): Promise<void> {
  await page.getByRole('link', { name: website }).waitFor();
  await page.getByLabel('E-mail').fill(EMAIL);
  await page.getByLabel('Password').fill(PASSWORD);
  await key(page, 'Sign in').click();
}

/** Done when the page hears what its team puts on air. */
async function openOutput(page: Page, address: string): Promise<void> {
  const isLive = ({ payload }: { payload: string | Buffer }) => /broadcast:status.*true/.test(String(payload));
  const live = page.waitForEvent('websocket').then((socket) => socket.waitForEvent('framereceived', isLive));
  await page.goto(address);
  await live;
}

test('a newcomer registers on the website, signs in on the desktop, and the team’s address shows what is on air', {
  skip: process.platform === 'win32',
}, async () => {
  const windows = await freePort();
  desktop = startDesktop(home, { PORT, TORVA_BROWSER: makeSpeakingBrowser(home, windows) });
  const [, website] = await desktop.says(/The website, for accounts and teams, is at (\S+)/);
  browser = await launchBrowser();
  const visitor = await (await browser.newContext()).newPage();
  await desktop.says(/The controller is at/);
  await visitor.goto(`http://localhost:${PORT}/register`); // the desktop's accounts are not those of its sign-in
  await visitor.getByRole('link', { name: website! }).click();
  await register(visitor, website!);
  const address = await createTeam(visitor, 'Harbour');

  await desktop.says(/Native output streams started/);
  const shell = await windowsOf(windows);
  await (await pageAt(shell, '/controller')).evaluate('void torvaDesktop.signOut()');
  await signIn(await pageAt(shell, '/sign-in.html'), website!);
  const controller = await pageAt(shell, '/controller');
  await controller.getByRole('switch', { name: 'Team broadcast off' }).press('Space');
  await controller.getByRole('switch', { name: 'On air for Harbour too' }).waitFor();
  await openOutput(visitor, address);
  await controller.getByRole('button', { name: 'Lower third', exact: true }).click();
  await controller.getByLabel('Name', { exact: true }).and(controller.locator(':focus')).waitFor();
  await controller.keyboard.type('Ada Example');
  await keepOnAir(controller);
  await pressKey(controller, 'F1');
  await visitor.frameLocator('iframe').getByText('Ada Example').waitFor();
  await controller.getByRole('switch').press('Space');
  await visitor.frameLocator('iframe').getByText('Ada Example').waitFor({ state: 'hidden' });
  await shell.close();
});

test('whoever opens the controller in a browser plays, plans and writes for the same team, and nobody else does', {
  skip: process.platform === 'win32',
}, async () => {
  const output = browser!.contexts()[0]!.pages()[0]!;
  const local = `http://127.0.0.1:${PORT}`;
  const controller = await (await browser!.newContext()).newPage();
  await controller.goto(`${local}/controller`);
  await controller.getByRole('switch', { name: 'Team broadcast off' }).press('Space');
  await controller.getByRole('switch', { name: 'On air for Harbour too' }).waitFor();
  await output.frameLocator('iframe').getByText('Ada Example').waitFor();
  await pressKey(controller, 'F2');
  await output.frameLocator('iframe').getByText('Ada Example').waitFor({ state: 'hidden' });

  await key(controller, 'Set up').click();
  await key(controller, 'People').click();
  await controller.getByRole('button', { name: 'Harbour' }).click();
  await controller.getByLabel('Message to Harbour').fill('Lamps at nine');
  await controller.keyboard.press('Enter');
  await controller.locator('.messages').getByText('Lamps at nine').waitFor();

  await controller.goto(`${local}/scheduler.html`);
  await key(controller, 'New booking').click();
  await controller.locator('.booking-form input').first().fill('Harbour fair');
  await key(controller, 'Book').click();
  await controller.locator('.booking', { hasText: 'Harbour fair' }).waitFor();

  const onWebsite = (path: string) => output.evaluate<string>(`fetch('${path}').then((answer) => answer.text())`);
  const { team } = JSON.parse(await onWebsite('/api/teams/active'));
  assert.match(await onWebsite(`/api/message/team?teamId=${team.id}`), /Lamps at nine/);
  assert.match(await onWebsite('/api/playlist-scheduler'), /Harbour fair/);

  const { render_token } = JSON.parse(readFileSync(join(home, '.torva/desktop-session.json'), 'utf8'));
  const other = await registerAccount(local, 'other@example.com');
  const callers: [string, Record<string, string>, number][] = [
    ['the operator', {}, 200],
    ['another account of this desktop', other.headers, 403],
    ['a page of another site', { Origin: 'https://example.com' }, 401],
    ['who has the address of an output', { Origin: 'https://example.com', 'X-Render-Token': render_token }, 401],
  ];
  for (const [caller, headers, status] of callers)
    for (const path of ['team-broadcast', 'teams', 'playlist-scheduler'])
      assert.equal((await fetch(`${local}/api/hosted/${path}`, { headers })).status, status, `${caller}: ${path}`);
});
