/*
 * Plays an operator in the controller view: fills the playlist, uses keys and dialogs, and
 * compares the rows with the requests and messages that result. Later tests add graphics on air
 * and watch them through the previews, which are frames within the page. One server, one browser
 * and ann serve all tests, but the rows live in the opened page, so each test begins with an empty
 * playlist. Whoever sends something to the previews must first wait until they are connected,
 * which is why those tests start on another view and listen before they go to the controller.
 */
import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { Browser, Page } from 'playwright-core';
import { postJson, registerAccount, type TestAccount } from '../support/accounts.ts';
import { hearsHub } from '../support/hearsHub.ts';
import { launchBrowser } from '../support/launchBrowser.ts';
import { openSignedIn } from '../support/openSignedIn.ts';
import { startTestServer, type TestServer } from '../support/startTestServer.ts';

let server: TestServer;
let browser: Browser;
let ann: TestAccount;
before(async () => {
  server = await startTestServer({ env: { RENDER_DOMAIN: 'render.localhost' } });
  ann = await registerAccount(server.url, 'ann@example.com');
  browser = await launchBrowser();
});
after(async () => {
  await browser?.close();
  await server?.stop();
});

/** The view, and everything that its boxes said. */
async function openController(): Promise<{ page: Page; said: string[] }> {
  const page = await openSignedIn(browser, `${server.url}/dashboard/controller`, ann.headers);
  const said: string[] = [];
  // Without an answer a box would block the page, so each is accepted at once. Tests compare the
  // whole list, so the order and any box too many matter.
  page.on('dialog', (box) => {
    said.push(box.message());
    void box.accept();
  });
  // Keys or clicks before this text appears could come too early for the view.
  await page.getByText('No items yet').waitFor();
  return { page, said };
}

const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click();
const rowsOf = (page: Page) => page.locator('.rows > li');
/**
 * The names stand in fields, so they are read as values and not as text. all() doesn't wait: this
 * is the list as it is at that moment.
 */
const names = async (page: Page) =>
  Promise.all((await rowsOf(page).getByPlaceholder('Name').all()).map((field) => field.inputValue()));
/** Its place in the playlist, from 0; -1 without a selection. */
const selected = (page: Page) =>
  rowsOf(page).evaluateAll((rows) => rows.findIndex((row) => row.getAttribute('aria-current') === 'true'));

/**
 * Makes one row of each line that isn't blank. The button that confirms has the same name as the
 * one that opens the dialog, so it is looked for inside the dialog.
 */
async function insert(page: Page, template: string, lines: string): Promise<void> {
  await press(page, 'Insert');
  const dialog = page.getByRole('dialog');
  await dialog.getByLabel('Template').selectOption(template);
  await dialog.getByLabel('Names').fill(lines);
  await dialog.getByRole('button', { name: 'Insert' }).click();
}

test('keys go through the playlist, play and delete, and leave whoever types alone', async () => {
  const { page } = await openController();
  // Four lines give three rows: the blank one is dropped, while Bea keeps the spaces around her
  // name.
  await insert(page, 'RU3', 'Ada\n   \n Bea \nCleo');
  assert.deepEqual([await names(page), await selected(page)], [['Ada', ' Bea ', 'Cleo'], -1]);
  // The rows are 0 to 2. Without a selection, up starts at the last one; down from 2 goes round to
  // 0, and up from 0 back to 2. Backspace alone changes nothing, as deleting needs Meta with it.
  const steps: [key: string, selected: number][] = [
    ['ArrowUp', 2],
    ['ArrowDown', 0],
    ['ArrowUp', 2],
    ['ArrowUp', 1],
    ['ArrowDown', 2],
    ['Backspace', 2],
  ];
  for (const [key, at] of steps) {
    await page.keyboard.press(key);
    assert.equal(await selected(page), at, key);
  }
  const playing = rowsOf(page).nth(2).getByRole('switch', { checked: true });
  await page.keyboard.press('Space');
  await playing.waitFor();
  await press(page, 'Stop');
  await playing.waitFor({ state: 'detached' });

  // Puts the cursor into the name field. From here the same keys belong to the text, so nothing
  // may be played, moved or deleted.
  await rowsOf(page).nth(2).getByPlaceholder('Name').press('End');
  for (const key of ['Space', 'ArrowUp', 'Meta+Backspace']) await page.keyboard.press(key);
  assert.deepEqual([(await names(page)).length, await selected(page)], [3, 2]);
  // A focused button is no place to type, so the shortcut applies to the playlist again and
  // removes the selected row.
  await page.getByRole('button', { name: 'Play', exact: true }).focus();
  await page.keyboard.press('Meta+Backspace');
  assert.deepEqual([await names(page), await selected(page)], [['Ada', ' Bea '], -1]);
  assert.ok(await page.getByRole('button', { name: 'Play', exact: true }).isDisabled());
});

test('each letter goes to the rundown with its whole row, and nothing else does', async () => {
  const { page } = await openController();
  await press(page, 'Weather');
  const row = rowsOf(page).first();
  await row.getByLabel('Placement').selectOption('Top Right');
  await row.getByLabel('Duration').fill('12.7');
  await press(page, 'Render 2');
  // Collected only from here on, so that the choices made above don't count.
  const sent: unknown[] = [];
  page.on('request', (request) => {
    if (request.url().endsWith('/api/playlist/update')) sent.push(request.postDataJSON());
  });
  // Waited for before the typing starts, since the request may leave before the next line is
  // reached.
  const last = page.waitForRequest((request) => /"f1":"Hi"/.test(request.postData() ?? ''));
  await row.getByPlaceholder('Title').pressSequentially('Hi');
  // Playing the row must not add an update of its own; the list below has room for the two letters
  // only.
  await row.getByRole('switch').click();
  await last;
  const { id } = sent[0] as { id: string };
  // The form of a random UUID: version 4 in the third group, and 8, 9, a or b at the start of the
  // fourth.
  assert.match(id, /^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/);
  // Both requests carry the full row, with the placement as its value and not its label, the
  // output as text, and 12.7 cut to 12.
  const changed = { id, template: 'Weather', placement: 'top-right', renderTarget: '2', duration: 12 };
  assert.deepEqual(
    sent,
    ['H', 'Hi'].map((f1) => ({ ...changed, fields: { f0: '', f1, f2: '' } })),
  );
  assert.equal(await row.getByLabel('Duration').inputValue(), '12');
});

test('duration and placement can be copied to another row', async () => {
  const { page, said } = await openController();
  // Nothing is selected yet, so this only brings the first of the messages compared at the end.
  await press(page, 'Copy');
  await insert(page, 'Bug', 'Source\nTarget');
  const [source, target] = [rowsOf(page).nth(0), rowsOf(page).nth(1)];
  await source.getByLabel('Placement').selectOption('Center');
  await source.getByLabel('Duration').fill('1200');
  await source.getByText('Bug').click();
  await press(page, 'Copy');
  await source.getByText('Bug').click(); // not to itself
  await target.getByText('Bug').click();
  assert.equal(await target.getByLabel('Placement').inputValue(), 'center');
  assert.equal(await target.getByLabel('Duration').inputValue(), '1200');
  // The click on the target pasted and did not select, so the source is still the selected row.
  assert.deepEqual([await names(page), await selected(page)], [['Source', 'Target'], 0]);
  // One paste ends the copying: the same click now selects again.
  await target.getByText('Bug').click();
  assert.equal(await selected(page), 1);
  assert.deepEqual(said, [
    'Select an item first',
    'Copy attributes active. Click another item to paste. (mocked)',
    'Attributes copied! (mocked)',
  ]);
});

test('the page is left with names in its rows only once somebody says so', async () => {
  // Not opened with openController, whose listener would accept the question and let the page go.
  const page = await openSignedIn(browser, `${server.url}/dashboard/controller`, ann.headers);
  await insert(page, 'RU3', 'Ada');
  const asked = page.waitForEvent('dialog').then((question) => question.dismiss());
  // The click must not wait for a navigation, because the dismissed question prevents it.
  await Promise.all([asked, page.getByRole('link', { name: 'Teams' }).click({ noWaitAfter: true })]);
  assert.deepEqual(await names(page), ['Ada']);
});

test('a dialog keeps what was typed until it is used', async () => {
  const { page, said } = await openController();
  const file = async (name: string) => {
    await press(page, 'File');
    await press(page, name);
  };
  await file('Save Project');
  await page.keyboard.type('  '); // it has the focus
  assert.ok(await page.getByRole('button', { name: 'Save', exact: true }).isDisabled());
  await page.keyboard.type('Evening');
  // Escape has to leave this dialog open, or the next click would find none. That click lands in
  // the corner, beside the content, and closes it.
  await page.keyboard.press('Escape');
  await page.getByRole('dialog').click({ position: { x: 5, y: 5 } });
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await file('Save Project');
  // Nothing is typed again: Enter saves the name kept from before, with its two leading spaces.
  await page.keyboard.press('Enter');
  await file('Open Project');
  await page.getByRole('button', { name: 'Sports Broadcast' }).click();
  assert.deepEqual(said, ['Project "  Evening" saved! (mocked)', 'Project "2" loaded! (mocked)']);
});

/** Done when the view and both previews hear what is told to the outputs. */
function hearing(page: Page): Promise<void> {
  // Counted over all sockets of the page, those in its frames included. Call it before the view
  // opens, as a socket that is already there would not be noticed.
  let connected = 0;
  return new Promise((done) => {
    page.on('websocket', (socket) =>
      socket.on('framereceived', ({ payload }) => {
        if (/^40/.test(String(payload)) && ++connected === 3) done();
      }),
    );
  });
}

/**
 * A graphic that takes the focus every 10 milliseconds once it is played. done ignores its
 * argument; the call merely starts the timer and reports success.
 */
const THIEF = `<input><script>
  const done = async () => ({ statusCode: 200 });
  const playAction = () => done(setInterval(() => document.querySelector('input').focus(), 10));
  ografComponent = { dispose: done, playAction, stopAction: done, updateAction: done };
</script>`;

test('what is typed in the view never goes to a graphic in its previews', async () => {
  // The template path sent below has to name this same folder.
  const folder = join(server.folder, 'dist/app/UserTemplates/team_1/thief');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'page.html'), THIEF);
  const page = await openSignedIn(browser, `${server.url}/dashboard/home`, ann.headers);
  const heard = hearing(page);
  await page.getByRole('link', { name: 'Controller' }).first().click();
  await heard;
  await press(page, 'Insert');
  // Hides the function of the same name within this test.
  const names = page.getByRole('dialog').getByLabel('Names');
  await names.fill('Ada');
  const graphic = { template: 'UserTemplates/team_1/thief/page.html', animation: 'animate-in', itemId: 'thief' };
  await postJson(`${server.url}/api/update`, { ...graphic, broadcast: true }, ann.headers);
  // This notice proves that the graphic did grab the focus. The keys pressed next go wherever the
  // focus is, so they reach the field only if the view has taken it back.
  await page.getByText('A graphic took the keyboard').waitFor();
  await page.keyboard.type(' Lovelace');
  assert.equal(await names.inputValue(), 'Ada Lovelace');
});

test('the previews show what the active team has on air until somebody leaves it, also on a domain of their own', async () => {
  const ben = await registerAccount(server.url, 'ben@example.com');
  // Speaks for ben, who owns the team, unless another account is given.
  const tell = (path: string, body: object, { headers } = ben) => postJson(server.url + path, body, headers);
  const answer = await fetch(`${server.url}/api/teams/active`, { headers: ben.headers });
  const { id, broadcast_token } = ((await answer.json()) as { team: { id: number; broadcast_token: string } }).team;
  const setLive = (active: boolean) =>
    tell('/api/stage-timer/update', { teamBroadcastToken: broadcast_token, active, state: {} });

  // One round on the plain address and one on a name next to the render domain. Each has to add
  // ann and switch her again, because the round before ended with her removal.
  for (const host of ['127.0.0.1', 'www.localhost']) {
    await tell(`/api/teams/${id}/members/add`, { email: ann.email });
    await tell(`/api/teams/switch/${id}`, {}, ann);
    await setLive(true);
    const website = server.url.replace('127.0.0.1', host);
    const page = await openSignedIn(browser, `${website}/dashboard/home`, ann.headers);
    const heard = hearing(page);
    await page.getByRole('link', { name: 'Controller' }).first().click();
    await heard;
    // The host is also the text of the graphic, so the second round can't mistake one left by the
    // first for its own.
    const graphic = { template: 'RU3/RU3.html', animation: 'animate-in', itemId: host, f0: host };
    await tell('/api/update', { ...graphic, renderTarget: 2, broadcast: true });
    // Two frames deep: the preview is a frame of the view, and the graphic a frame within the
    // preview.
    const shown = page.frameLocator('iframe[title="Render 2"]').frameLocator('#graphics iframe').getByText(host);
    await shown.first().waitFor();
    await setLive(false);
    await shown.first().waitFor({ state: 'detached' });

    await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
    await page.locator('.render').nth(1).hover();
    await page.getByRole('button', { name: 'Copy URL' }).nth(1).click();
    const address = await page.evaluate<string>('navigator.clipboard.readText()');
    assert.equal(address, `${website}/2/${broadcast_token}`);
    // A page in a fresh context has no cookies, so the copied address alone must be enough to see
    // the output.
    const stranger = await browser.newPage();
    const isHearing = hearsHub(stranger);
    await stranger.goto(address);
    await isHearing;
    // The graphic is sent once, so the output has to be ready before that.
    await stranger.waitForFunction('window.__torvaReady');
    await tell('/api/update', { ...graphic, renderTarget: 2, broadcast: true });
    await stranger.frameLocator('#graphics iframe').getByText(host).first().waitFor();
    await stranger.close();

    // It must be visible again before ann is removed, or its disappearance would prove nothing.
    await shown.first().waitFor();
    await fetch(`${server.url}/api/teams/${id}/members/${ann.id}`, { method: 'DELETE', headers: ben.headers });
    const isGone = () => shown.first().waitFor({ state: 'detached' });
    await isGone().catch(isGone); // its preview goes too, perhaps while somebody looks into it
  }
});

test("a script of the render domain can't read the team's token in a view that it opens", async () => {
  const at = (host: string, path: string) => server.url.replace('127.0.0.1', host) + path;
  const view = at('www.localhost', '/dashboard/controller');
  const member = await openSignedIn(browser, view, ann.headers);
  // Shares the context and so the cookies with ann's page: the view opened from here is signed in.
  const script = await member.context().newPage();
  await script.goto(at('render.localhost', '/1/somebody'));
  const opened = script.context().waitForEvent('page');
  // Keeps the window in a variable for the check at the end; void stops evaluate from trying to
  // hand the window back.
  await script.evaluate(`void (window.view = open('${view}'))`);
  // Frames appear only in the loaded view, so the check below isn't made on a blank page.
  await (await opened).locator('iframe').first().waitFor();
  // The view is still open. A browser reports closed to the opener when it has cut the tie between
  // the two windows, and then the script can't reach into it.
  assert.equal(await script.evaluate('view.closed'), true, 'it still has hold of the view');
});
