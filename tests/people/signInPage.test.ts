/*
 * Opens the built sign-in page from its file, without a server, and lets the script in `DESKTOP`
 * answer in place of the desktop app. One test follows an operator who is signed in but whose
 * start failed, the other what a screen reader is told about empty fields. Each takes a new page,
 * so the reason begins afresh.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { launchBrowser } from '../support/launchBrowser.ts';
import { listenTo } from '../support/screenReader.ts';

const PAGE = pathToFileURL(join(import.meta.dirname, '../../dist/app/web/sign-in.html')).href;
/** A desktop whose operator is signed in, and whose start fails for another reason each time. */
const DESKTOP = `{
  let reason = 'The ports are taken.';
  window.torvaDesktop = {
    getFailedStart: async () => ({ email: 'ann@example.com', reason }),
    tryAgain: async () => { reason = 'The database is held.'; throw new Error(reason); },
    getWebsite: async () => ({ address: 'http://localhost', isOwn: true }),
  };
}`;
const browser = await launchBrowser();
after(() => browser.close());

test('whoever is signed in and can’t get to the controller reads why, and tries again without a password', async () => {
  const page = await browser.newPage();
  // Runs before the scripts of the page, which therefore find `torvaDesktop` at their first look.
  await page.addInitScript(DESKTOP);
  await page.goto(PAGE);
  await page.getByText('The ports are taken.').waitFor();
  await page.getByLabel('Password').waitFor({ state: 'hidden' });
  // Nothing was clicked, so trying again has to be what Enter does right after the page opens.
  await page.keyboard.press('Enter');
  await page.getByText('The database is held.').waitFor();
  await page.getByRole('button', { name: 'Try again' }).waitFor();
  await page.getByRole('button', { name: 'Sign in with another account' }).click();
  await page.getByLabel('Password').waitFor();
});

test('who doesn’t see the page hears what is missing', async () => {
  const page = await browser.newPage();
  const heard = await listenTo(page);
  await page.addInitScript(DESKTOP);
  await page.goto(PAGE);
  await page.getByRole('button', { name: 'Sign in with another account' }).click();
  heard.length = 0;
  // Sent with both fields empty, then with the address alone. The typing in between goes to the
  // right place only if the page has moved the focus to the field it complained about.
  await page.keyboard.press('Enter');
  await page.keyboard.type('ann@example.com');
  await page.keyboard.press('Enter');
  while (heard.length < 2) await page.waitForTimeout(20);
  assert.deepEqual(heard, ['Type your e-mail address', 'Type your password']);
});
