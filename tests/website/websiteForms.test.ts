import assert from 'node:assert/strict';
import { once } from 'node:events';
import { readFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, before, test } from 'node:test';
import type { Browser, BrowserContextOptions, Page } from 'playwright-core';
import { ADMIN, postJson, registerAccount, WITH_ADMIN } from '../support/accounts.ts';
import { launchBrowser } from '../support/launchBrowser.ts';
import { startTestServer, type TestServer } from '../support/startTestServer.ts';

// The sibling product, whose visitors sign in here.
const kalvo = createServer((_request, response) => response.end('Kalvo'));
let kalvoUrl: string;
let server: TestServer;
let browser: Browser;
before(async () => {
  await once(kalvo.listen(0, '127.0.0.1'), 'listening');
  kalvoUrl = `http://127.0.0.1:${(kalvo.address() as AddressInfo).port}/kalvo/`;
  const google = {
    GOOGLE_CLIENT_ID: 'id',
    GOOGLE_CLIENT_SECRET: 'secret',
    GOOGLE_CALLBACK_URL: 'http://localhost/back',
  };
  [server, browser] = await Promise.all([
    startTestServer({ env: { ...google, ...WITH_ADMIN, TORVA_KALVO_ORIGIN: kalvoUrl } }),
    launchBrowser(),
  ]);
});
after(async () => {
  await browser?.close();
  kalvo.close();
  await server?.stop();
});

/** A visitor of their own, on one of the pages. */
async function visit(path: string, options?: BrowserContextOptions): Promise<Page> {
  const context = await browser.newContext({ baseURL: server.url, ...options });
  const page = await context.newPage();
  await page.goto(path);
  return page;
}

/** Types into the fields one after the other, from the one that has the focus, and presses Enter. */
async function typeThrough(page: Page, ...texts: string[]): Promise<void> {
  for (const [index, text] of texts.entries()) {
    if (index) await page.keyboard.press('Tab');
    await page.keyboard.type(text);
  }
  await page.keyboard.press('Enter');
}

test('a newcomer registers, keeps the recovery code and gets in with it, by keyboard alone', async () => {
  const email = "o'hara&co@merrow.example";
  const page = await visit('/register', { permissions: ['clipboard-read', 'clipboard-write'] });
  const registrations: string[] = [];
  page.on('request', (request) => request.url().endsWith('/register') && registrations.push(request.method()));
  await page.getByLabel('Full name').focus();
  await typeThrough(page, '<b>Ada</b> & "Co"', email, 'on air');
  await page.keyboard.press('Enter');

  const dialog = page.getByRole('dialog', { name: 'Save your recovery code' });
  const code = await dialog.locator('code').innerText();
  assert.match(code, /^[0-9a-f]{32}$/);
  assert.deepEqual(registrations, ['POST']);
  await page.keyboard.press('Escape');
  await page.keyboard.press('Enter');
  await dialog.getByText('Code copied.').waitFor();
  assert.equal(await page.evaluate('navigator.clipboard.readText()'), code);
  assert.equal(await dialog.getByRole('button', { name: 'Continue' }).count(), 0);

  await page.keyboard.press('Tab');
  const [download] = await Promise.all([page.waitForEvent('download'), page.keyboard.press('Enter')]);
  const lines = ['Torva Recovery Code', `Email: ${email}`, `Recovery Code: ${code}`, 'Never expires', ''];
  assert.equal(await readFile(await download.path(), 'utf8'), lines.join('\n'));
  await page.locator('button:focus', { hasText: 'Continue to Dashboard' }).press('Enter');
  await page.waitForURL('/dashboard');
  assert.equal(await page.locator('#userName').textContent(), email);

  await page.getByRole('button', { name: 'Log Out' }).press('Enter');
  await page.waitForURL(/\/(login)?$/);
  await page.goto('/login');
  await page.getByRole('button', { name: 'Forgot password?' }).press('Enter');
  await page.keyboard.press('Enter');
  await page.getByText('Email and recovery code are required.').waitFor();
  await typeThrough(page, ` ${email.toUpperCase()}`, 'f'.repeat(32));
  await page.getByText('Invalid recovery code').waitFor();
  await page.getByLabel('Recovery code').fill(` ${code} `);
  await page.keyboard.press('Enter');
  await page.waitForURL('/dashboard');

  await page.getByRole('button', { name: 'Change password' }).press('Enter'); // the old one is forgotten
  await typeThrough(page, 'back on air', 'back on air');
  await page.getByText('Password changed successfully!').waitFor({ state: 'attached' }); // soon its dialog closes
  await page.getByRole('dialog', { name: 'Recovery access code' }).waitFor();
  const signedIn = await postJson(`${server.url}/api/auth/login`, { email, password: 'back on air' });
  assert.equal(signedIn.status, 200);
  await page.context().close();
});

test('signs in with the right password only, and leads each account to its own place', async () => {
  const editor = { email: 'Editor@merrow.example', password: 'on air' };
  await registerAccount(server.url, editor.email, editor.password);
  for (const [address, { email, password }, place] of [
    ['/login', editor, '/dashboard'],
    ['/login', ADMIN, '/admin'],
    ['/login?source=kalvo', ADMIN, '/kalvo'],
  ] as const) {
    const page = await visit(address);
    await page.getByLabel('Email').fill(email);
    await page.getByLabel('Password').fill('off air');
    await page.keyboard.press('Enter');
    await page.getByRole('alert').getByText('Invalid credentials').waitFor();
    assert.equal(await page.getByLabel('Email').inputValue(), email);
    await page.getByLabel('Password').fill(password);
    await Promise.all([page.waitForRequest(server.url + place), page.keyboard.press('Enter')]);
    await page.context().close();
  }
});

test('says why nobody is signed in, whatever answers in the server’s place', async () => {
  const page = await visit('/login');
  const other = { email: 'somebody.else@merrow.example' };
  await page.route('**/api/auth/me', (route) => route.fulfill({ json: { user: other } }));
  const asked: string[] = [];
  page.on('request', (request) => asked.push(new URL(request.url()).pathname));
  const cases = [
    [
      { status: 502, body: '<h1>Bad gateway</h1>' },
      'Servern svarar inte just nu (502). Starta backend och försök igen.',
    ],
    [{ status: 500, body: '' }, 'Login failed (500)'],
    [{ status: 403, body: '{"error":"<b>Not</b> from here"}' }, '<b>Not</b> from here'],
    [{ status: 200, contentType: 'application/json', body: '{"succ' }, 'Login failed'],
    [undefined, 'An error occurred. Please try again.'],
    [{ json: { success: true } }, 'Session mismatch detected. Please try logging in again.'],
  ] as const;
  await page.getByLabel('Email').fill('ada@merrow.example');
  await page.getByLabel('Password').fill('on air');
  for (const [answer, words] of cases) {
    await page.route('**/api/auth/login', (route) => (answer ? route.fulfill(answer) : route.abort()));
    await page.getByLabel('Password').press('Enter');
    await page.getByRole('alert').getByText(words, { exact: true }).waitFor();
    await page.unroute('**/api/auth/login');
  }
  assert.equal(asked.at(-1), '/api/auth/logout');
  await page.context().close();
});

test('offers the sign-in services that are set up, and keeps the way to Kalvo', async () => {
  const page = await visit('/login?source=kalvo&error=google_auth_failed');
  await page.getByRole('alert').getByText('Authentication failed. Please try again.').waitFor();
  const services = page.getByRole('button', { name: 'Continue with' });
  assert.deepEqual(await services.allInnerTexts(), ['Continue with Google']);
  await page.route('**/api/auth/google*', (route) => route.fulfill({ body: 'Google' }));
  await services.click();
  await page.waitForURL('/api/auth/google?source=kalvo');

  await page.goto('/login?source=kalvo');
  await page.getByRole('link', { name: 'Create an account' }).click();
  await page.waitForURL('/register*'); // with its scripts
  await page.getByLabel('Work email').fill('newcomer@merrow.example');
  await page.getByLabel('Password').fill('on air');
  await page.getByRole('button', { name: 'Create test account' }).click();
  await page.getByRole('button', { name: 'No, download the code' }).click();
  await page.getByRole('button', { name: 'Continue to Torva Kalvo' }).click();
  await page.waitForURL(kalvoUrl);
  await page.context().close();
});

test('takes a message as it was typed, and asks a new question when the old one is spent', async () => {
  const page = await visit('/contact', { reducedMotion: 'reduce' });
  const message = {
    name: '<i>Νικόλας</i> "N" & Co',
    email: 'nikolas@merrow.example',
    message: 'Two studios:\n<script>1</script>',
  };
  const answer = page.getByLabel('Security question');
  const solve = async () => {
    const [a, b] = (await page.locator('#securityQuestion').innerText()).match(/\d+/g)!.map(Number);
    return String(a! + b!);
  };
  const send = async (typed: string) => {
    for (const [id, text] of Object.entries(message)) await page.locator(`#${id}`).fill(text);
    await answer.fill(typed);
    await page.getByRole('button', { name: 'Send message' }).click();
  };
  const token = () => page.locator('#securityToken').inputValue();
  const first = await token();

  await send('٩٩'); // 99, as phones in Cairo write it
  await page.getByText('Please check your answer to the security question.').waitFor();
  await page.locator('#securityAnswer:focus').waitFor();
  assert.equal(await token(), first);
  await send(await solve());
  await page.getByText("Message sent successfully! We'll get back to you soon.").waitFor();
  assert.equal(await page.getByLabel('What are you building?').inputValue(), '');
  const second = await token();
  assert.notEqual(second, first);

  await page.locator('#securityToken').evaluate((field: { value: string }) => {
    field.value = 'expired';
  });
  await send('9');
  await page.getByText('The security question expired. Please answer the new question.').waitFor();
  assert.equal(await answer.inputValue(), '');
  assert.equal(await page.getByLabel('Your name').inputValue(), message.name);
  assert.notEqual(await token(), 'expired');

  await page.request.post('/api/auth/login', { data: ADMIN });
  const { contacts } = await (await page.request.get('/api/admin/contacts')).json();
  assert.deepEqual(contacts, [{ ...contacts[0], ...message }]);
  await page.context().close();
});

test('keeps what a visitor writes on while a message is being sent', async () => {
  const page = await visit('/contact', { reducedMotion: 'reduce' });
  const message = page.getByLabel('What are you building?');
  for (const [id, text] of Object.entries({ name: 'Ann', email: 'ann@example.com', securityAnswer: '7' })) {
    await page.locator(`#${id}`).fill(text);
  }
  await message.fill('A studio');
  await page.route('**/api/contact', async (route) => {
    await message.fill('A studio, and a van');
    await route.fulfill({ json: { success: true } });
  });
  await page.getByRole('button', { name: 'Send message' }).click();
  await page.getByText('Message sent successfully!').waitFor();
  assert.equal(await message.inputValue(), 'A studio, and a van');
  await page.context().close();
});

test('opens the menu of a small screen, and closes it by each way out', async () => {
  const page = await visit('/login', { viewport: { width: 360, height: 740 } });
  const toggle = page.getByRole('button', { name: 'Toggle menu' });
  const features = page.locator('.nav-menu a', { hasText: 'Features' });
  const waysOut = [
    async () => {
      await features.focus();
      await page.keyboard.press('Escape');
      await page.locator('.mobile-menu-toggle:focus').waitFor();
    },
    () => toggle.click(),
    () => page.getByText('© 2026').click(),
    () => features.click(),
  ];
  for (const leave of waysOut) {
    await toggle.press('Enter');
    await features.waitFor();
    assert.equal(await toggle.getAttribute('aria-expanded'), 'true');
    await leave();
    await features.waitFor({ state: 'hidden' });
  }
  await page.waitForURL('/features');
  await page.context().close();
});

test('shows a section once it is scrolled to, and at once to who wants no motion', async () => {
  for (const reducedMotion of ['no-preference', 'reduce'] as const) {
    const page = await visit('/contact', { reducedMotion });
    assert.equal(await page.locator('.motion-ready').count(), 0);
    await page.route('**/features', async (route) => {
      const body = await (await route.fetch()).text();
      const section = '<p id="below" class="reveal" style="margin: 300vh 0">Below</p>';
      await route.fulfill({ contentType: 'text/html', body: body.replace('</main>', `${section}</main>`) });
    });
    await page.goto('/features');
    assert.equal(await page.evaluate('getComputedStyle(below).opacity'), reducedMotion === 'reduce' ? '1' : '0');
    await page.locator('#below').scrollIntoViewIfNeeded();
    await page.locator('#below.is-visible').waitFor();
    await page.context().close();
  }
});
