import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import type { Browser, BrowserContextOptions } from 'playwright-core';
import { type ChatProviderStandIn, startChatProvider } from '../support/devices/chatProvider.ts';
import { launchBrowser } from '../support/launchBrowser.ts';
import { startDesk } from '../support/startDesk.ts';
import type { TestServer } from '../support/startTestServer.ts';

let server: TestServer;
let chat: ChatProviderStandIn;
let browser: Browser;

before(async () => {
  ({ server } = await startDesk());
  chat = await startChatProvider();
  browser = await launchBrowser();
});
after(async () => {
  // The question marks let the cleanup run even if the setup failed before all three were
  // assigned.
  await browser?.close();
  chat?.close();
  await server?.stop();
});

/**
 * A new context shares no cookies or storage with earlier ones; the options let a test add headers
 * to its requests.
 */
async function openAssistant(options: BrowserContextOptions = {}) {
  const page = await (await browser.newContext(options)).newPage();
  await page.goto(`${server.url}/ograf-designer.html`);
  await page.getByRole('button', { name: 'Describe it' }).click();
  return page;
}

test('somebody new says what he wants, gets it though the first answer was wrong, and takes a change back', async () => {
  const page = await openAssistant();
  await page.getByRole('button', { name: 'Own server' }).click();
  await page.getByLabel('Address').fill(chat.url);
  await page.getByRole('button', { name: 'Connect and test' }).click();
  const words = page.getByLabel('What the assistant is to do');
  await words.fill('A lower third for guests, at first a wrong one');
  await words.press('Enter');
  await page.getByText('Built a lower third').waitFor();
  assert.equal(chat.requests.length, 3, 'the test, the wrong answer and the right one');

  const role = page.locator('.lane').filter({ hasText: 'Role' });
  // Selecting the lane first is what puts the role into the selection that is sent along with the
  // next request.
  await role.locator('.what').click();
  await words.fill('Move it');
  await words.press('Enter');
  const change = page.getByText('1 change', { exact: true });
  await change.waitFor();
  // The last message of the latest request carries its content as JSON text, so it is parsed
  // before the selection is compared.
  const sent = JSON.parse(chat.requests.at(-1)!.messages.at(-1)!.content as string);
  assert.deepEqual(sent.document.selection, ['role']);
  // The shortcut is pressed while the focus is in the text field, and must still take back the
  // change to the graphic.
  await words.press('Control+z');
  await page.getByRole('button', { name: 'Take them back' }).waitFor({ state: 'detached' });
  assert.equal(await page.locator('.lane').count(), 4, 'only the last change is gone');

  await page.getByRole('button', { name: 'Save' }).click();
  await page.getByLabel('Name', { exact: true }).last().fill('Guests, described');
  await page.keyboard.press('Enter');
  await page.getByText(/^Saved \d/).waitFor();
});

test('who has to wait or is refused keeps his words, and is led to what helps', async () => {
  const page = await openAssistant();
  const words = page.getByLabel('What the assistant is to do');
  // The answers are used in order: the first sending meets the rejected key, the second the limit
  // with a wait of 60 seconds.
  chat.script = [() => ({ status: 401 }), () => ({ status: 429, headers: { 'Retry-After': '60' } })];
  await words.fill('A clock');
  await words.press('Enter');
  await page.getByText('The API key was rejected').waitFor();
  assert.equal(await page.getByLabel('API key').getAttribute('aria-invalid'), 'true');
  await page.getByRole('button', { name: 'Back' }).click();
  await page.getByRole('button', { name: 'Send', exact: true }).click();
  await page.getByRole('button', { name: /^Send again in/ }).waitFor();
  assert.equal(await words.inputValue(), 'A clock');
});

test('on another computer the page says why there is no assistant', async () => {
  // The browser runs on this computer too, so the forwarded address is what makes the request
  // count as coming from elsewhere.
  const page = await openAssistant({ extraHTTPHeaders: { 'X-Forwarded-For': '10.1.2.3' } });
  await page.getByText('only there on the computer that runs Torva Graphics').waitFor();
});
