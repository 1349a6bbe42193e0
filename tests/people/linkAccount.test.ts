/*
 * Signs in by Google and by Apple with an address that already has an account with a password, and
 * checks that its owner is asked for that password once and not again. `before` starts the site
 * and the browser together and then tells the app's configuration where the site is. Both
 * providers run through the same steps, each with an address and a browser context of its own.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { Browser } from 'playwright-core';
import { config } from '../../app/src/config/index.ts';
import { postJson } from '../support/accounts.ts';
import { launchBrowser } from '../support/launchBrowser.ts';
import { startSignInSite } from '../support/signInSite.ts';

const built = join(import.meta.dirname, '../../dist/app/web/public');
/**
 * Vite's manifest leads from a source entry to the name of its built file, so the pages have to be
 * built before this runs.
 */
const assets = JSON.parse(readFileSync(join(built, 'dist/.vite/manifest.json'), 'utf8'));

let site: Awaited<ReturnType<typeof startSignInSite>>;
let browser: Browser;
before(async () => {
  const getAssetPath = (entry: string) => `/dist/${assets[entry].file}`;
  [site, browser] = await Promise.all([startSignInSite({ getAssetPath }, built), launchBrowser()]);
  // Comes after the start, because the port, which is part of `host`, isn't known earlier.
  config.domains.app = new URL(site.url).host;
});
after(async () => {
  await browser?.close();
  site?.close();
});

// Google sends the browser back, Apple lets it post a form from its own site.
for (const provider of ['google', 'apple'] as const) {
  test(`${provider}: asks on a phone, once, whether the account is one's own`, async () => {
    const email = `Fay@${provider}.example`;
    await postJson(`${site.url}/api/auth/register`, { email, password: 'on air' });
    site.people.asked = { id: 'fay', email: email.toLowerCase() };
    const context = await browser.newContext({ baseURL: site.url, viewport: { width: 360, height: 740 } });
    const page = await context.newPage();
    await page.goto(`/api/auth/${provider}`);
    await page.waitForURL('/login/link');
    await page.getByText(email).waitFor();
    // As wide as the viewport, so nothing makes the page scroll sideways.
    assert.equal(await page.evaluate('document.documentElement.scrollWidth'), 360);

    const field = page.getByLabel('Its password, or a recovery code');
    await field.fill('off air');
    await field.press('Enter');
    await page.getByRole('alert').getByText('neither the password nor a valid recovery code').waitFor();
    await field.fill('on air');
    await field.press('Enter');
    await page.waitForURL('/');

    // This ends the session but not the link between the accounts, so the next sign-in has to
    // reach `/` without a question.
    await context.clearCookies();
    await page.goto(`/api/auth/${provider}`);
    await page.waitForURL('/');
    const { user } = await (await page.request.get('/api/auth/me')).json();
    assert.equal(user.email, email);
    await context.close();
  });
}
