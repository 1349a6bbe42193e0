/*
 * Drives the controller's switcher panel in a real browser and compares what it says with what two
 * simulated switchers received. The server, the browser and both switchers are shared by the tests
 * in order, while each test opens its own page and stores connections under names of its own.
 * Commands pile up in the switchers' received lists, so later tests look at the end of a list or
 * compare lengths. To simulate delays and failures, tests put a handler into tricaster.instead,
 * and they clear it again to let normal answers return.
 */
import assert from 'node:assert/strict';
import type { ServerResponse } from 'node:http';
import { after, before, test } from 'node:test';
import type { Browser, Page } from 'playwright-core';
import { ask, postJson } from '../support/accounts.ts';
import { type AtemStandIn, startAtem } from '../support/devices/atem.ts';
import { startTricaster, type TricasterStandIn } from '../support/devices/tricaster.ts';
import { launchBrowser } from '../support/launchBrowser.ts';
import { startDesk } from '../support/startDesk.ts';
import type { TestServer } from '../support/startTestServer.ts';

let server: TestServer;
let browser: Browser;
let tricaster: TricasterStandIn;
let atem: AtemStandIn;

before(async () => {
  // The four start side by side, as none needs another; the tests connect them later by storing
  // addresses.
  [{ server }, browser, tricaster, atem] = await Promise.all([
    startDesk(),
    launchBrowser(),
    startTricaster(),
    startAtem(),
  ]);
});
after(async () => {
  tricaster?.close();
  atem?.close();
  await browser?.close();
  await server?.stop();
});

/**
 * Expects the set-up sheet to be open at its list of sources. It ends there again by going back,
 * which is what lets two calls follow each other directly.
 */
async function add(page: Page, kind: string, name: string, address: string): Promise<void> {
  const setup = page.getByLabel('Set up', { exact: true });
  await setup.getByRole('button', { name: 'Add a source' }).click();
  await setup.getByRole('button', { name: kind }).click();
  await setup.getByLabel('Name').fill(name);
  await setup.getByLabel('Address').fill(address);
  await page.keyboard.press('Enter');
  // The number of inputs is the sign that the entered switcher was reached, so a wrong address
  // stops the test here and not at some later cut.
  await setup.getByText(/\d inputs/).waitFor();
  await setup.getByRole('button', { name: '‹ Sources' }).click();
}

test('somebody new adds both switchers, cuts on each, and puts two boxes on preview beside the guest who is on program', async () => {
  // A small screen, less the title bar.
  const page = await (await browser.newContext({ viewport: { width: 1366, height: 690 } })).newPage();
  await page.goto(`${server.url}/controller`);
  await page.getByRole('tab', { name: 'Switcher' }).click();
  await page.getByRole('button', { name: /^Add one/ }).click();
  await add(page, 'TriCaster', 'Studio', tricaster.url);
  await add(page, 'Blackmagic ATEM', 'Van', atem.address);
  await page.keyboard.press('Escape');

  const panel = page.locator('.switcher');
  // Both switchers go through identical steps; only the wording of their commands differs. The
  // program entry is the first command expected, the preview entry the last.
  for (const switcher of [
    {
      name: 'Studio',
      device: tricaster,
      program: 'main_a_row_named_input=input3',
      preview: 'main_b_row_named_input=v1',
    },
    { name: 'Van', device: atem, program: 'program 3', preview: 'preview 6000' },
  ]) {
    const { device, program, preview } = switcher;
    await panel.getByLabel('Switcher').selectOption({ label: switcher.name });
    await panel.getByRole('button', { name: 'Inputs' }).click();
    await panel.getByRole('button', { name: 'Guest' }).click();
    await page.keyboard.press('F8');
    await panel.getByText('It was cut to program').waitFor();
    await panel.getByRole('button', { name: 'Layouts' }).click();
    await panel.getByRole('button', { name: 'Side by side' }).click();
    for (const source of ['First', 'Second', 'Behind']) {
      // Measured while the layout's fields are on screen: on this small viewport each select must
      // stay wider than 100 pixels, or the chosen name could not be read.
      const field = await panel.getByLabel(source).boundingBox();
      assert.ok(field!.width > 100, `${source} has no room for a name`);
    }
    await panel.getByLabel('Second').selectOption({ label: 'Harbour crane' });
    await panel.getByRole('button', { name: 'To preview' }).click();
    await panel.getByText('It is on preview').waitFor();
    // Index 0 is the first command since the switcher started, so this test has to run before any
    // other that sends one.
    assert.equal(device.received[0], program);
    assert.equal(device.received.at(-1), preview);
    // The pattern covers the program cuts of both kinds of switcher. Exactly one match means that
    // building the layout and putting it on preview left the guest on program; 'preview 6000' does
    // not match.
    assert.equal(device.received.filter((command) => /^(main_a_row|program)/.test(command)).length, 1);
  }
});

test('cameras are cut while a layout is built, and only another layout waits', async () => {
  const desk = { name: 'Gallery', url: tricaster.url, sourceType: 'tricaster', showOnSwitcher: true };
  await postJson(`${server.url}/api/tricaster-connections`, desk);
  const page = await (await browser.newContext()).newPage();
  await page.goto(`${server.url}/controller`);
  await page.getByRole('tab', { name: 'Switcher' }).click();
  const panel = page.locator('.switcher');
  await panel.getByLabel('Switcher').selectOption({ label: 'Gallery' });
  const choose = async (kind: string, name: string) => {
    await panel.getByRole('button', { name: kind }).click();
    await panel.getByRole('button', { name }).click();
  };
  const key = (says: string) => page.getByRole('button', { name: `F8 Cut ${says}` }).waitFor();
  // Keeps the response open instead of answering, so the layout stays half built until the test
  // calls held.end(). The handler is in place before the layout is sent, otherwise the request
  // could slip past it.
  const arrived = new Promise<ServerResponse>((resolve) => {
    tricaster.instead.set('name=v', (_request, response) => resolve(response));
  });
  await choose('Layouts', 'Side by side');
  await panel.getByRole('button', { name: 'To preview' }).click();
  const held = await arrived;
  // Two cuts go through while the layout's request still hangs, which shows that cutting an input
  // doesn't queue behind a build.
  for (const camera of ['Guest', 'Presenter']) {
    await choose('Inputs', camera);
    await page.keyboard.press('F8');
    await panel.getByText('It was cut to program').waitFor();
  }
  // Earlier tests sent commands to this switcher too, hence only the last two are compared.
  assert.deepEqual(tricaster.received.slice(-2), ['main_a_row_named_input=input3', 'main_a_row_named_input=input2']);
  await choose('Layouts', 'Two halves');
  // A second layout, unlike a camera, has to wait: F8 names the one being built and not the one
  // just chosen.
  await key('Side by side is being built');
  // Cleared before the held answer is released. The other way round, a following request of the
  // build could meet the handler again and hang, since the promise has already given its one
  // response away.
  tricaster.instead.clear();
  held.end();
  await panel.getByText('It is on preview').waitFor();
  await key('Two halves: takes seconds');
});

test('what came of a layout is said as that of its switcher, also when another one was opened and cut meanwhile', async () => {
  for (const stored of [
    { name: 'Mainland', url: tricaster.url, sourceType: 'tricaster' },
    { name: 'Island', url: atem.address, sourceType: 'blackmagic_atem' },
  ])
    await postJson(`${server.url}/api/tricaster-connections`, { ...stored, showOnSwitcher: true });
  const page = await (await browser.newContext()).newPage();
  await page.goto(`${server.url}/controller`);
  await page.getByRole('tab', { name: 'Switcher' }).click();
  const panel = page.locator('.switcher');
  // Picks the switcher anew on each call, so one call can leave a build running on the first
  // switcher and the next can cut on the second.
  const cut = async (switcher: string, kind: string, name: string) => {
    await panel.getByLabel('Switcher').selectOption({ label: switcher });
    await panel.getByRole('button', { name: kind }).click();
    await panel.getByRole('button', { name }).click();
    await page.keyboard.press('F8');
  };
  const arrived = new Promise<ServerResponse>((resolve) => {
    tricaster.instead.set('name=v', (_request, response) => resolve(response));
  });
  await cut('Mainland', 'Layouts', 'Side by side');
  const held = await arrived;
  // The first switcher's layout is still held here, so its result can only come after the panel
  // has moved on to this one.
  await cut('Island', 'Inputs', 'Guest');
  await panel.getByText('It was cut to program').waitFor();
  tricaster.instead.clear();
  held.end();
  // Looked for on the whole page and only as attached, because the panel now belongs to the other
  // switcher; the message therefore carries the name of its own.
  await page.getByText('Mainland: It is on program').waitFor({ state: 'attached' });
  // The late result must not replace what the panel says about the switcher that is open.
  assert.ok(await panel.getByText('It was cut to program').isVisible());
});

test('names that come late are asked for again, and a refused password is told from a switcher that is away', async () => {
  const desk = { name: 'Annexe', url: tricaster.url, sourceType: 'tricaster', showOnSwitcher: true };
  await postJson(`${server.url}/api/tricaster-connections`, desk);
  const page = await (await browser.newContext()).newPage();
  await page.goto(`${server.url}/controller`);
  await page.getByRole('tab', { name: 'Switcher' }).click();
  const panel = page.locator('.switcher');
  // Only the request for names is broken off, so the inputs are still listed, under plain numbers
  // such as 'Input 3'.
  tricaster.instead.set('key=shortcut_states', (request) => request.destroy());
  await panel.getByLabel('Switcher').selectOption({ label: 'Annexe' });
  await panel.getByRole('button', { name: 'Input 3' }).waitFor();
  tricaster.instead.clear();
  // Nothing is clicked or reloaded between clearing the handler and this name, so the page must
  // have asked again by itself.
  await panel.getByRole('button', { name: 'Guest' }).waitFor();

  // A 401 is an answer, unlike the destroyed connections elsewhere in these tests, and has to be
  // worded differently both in the message and on the F8 key.
  tricaster.instead.set('/', (_request, response) => response.writeHead(401).end());
  await page.reload();
  await page.getByRole('tab', { name: 'Switcher' }).click();
  await page.getByText('Annexe refuses user and password').waitFor();
  await page.getByRole('button', { name: 'F8 Cut It refuses user and password' }).waitFor();
  tricaster.instead.clear();
  await panel.getByRole('button', { name: 'Guest' }).waitFor();
});

test('once a wrong address is corrected, nothing says any more that the TriCaster is away', async () => {
  const page = await (await browser.newContext()).newPage();
  const stored = { name: 'Mistyped', url: 'http://127.0.0.2:1', sourceType: 'tricaster' };
  await postJson(`${server.url}/api/tricaster-connections`, stored);
  await page.goto(`${server.url}/controller`);
  await page.getByRole('button', { name: 'Set up', exact: true }).click();
  const setup = page.getByRole('region', { name: 'Set up' });
  await setup.getByRole('button', { name: 'Connections' }).click();
  await setup.getByRole('button', { name: /Mistyped/ }).click();
  const away = page.locator('.foot', { hasText: 'unreachable' });
  // The notice has to be seen first; without this wait the check for its absence at the end would
  // pass even if it had never appeared.
  await away.waitFor();
  await setup.getByLabel('Address').fill(tricaster.url);
  await page.keyboard.press('Enter');
  await setup.getByRole('heading', { name: 'Its own stream' }).waitFor();
  await away.waitFor({ state: 'detached' });
});

test('F8 finds a switcher again that was away, and what is chosen stays in sight', async () => {
  const truck = { name: 'Truck', url: tricaster.url, sourceType: 'tricaster', showOnSwitcher: true };
  await postJson(`${server.url}/api/tricaster-connections`, truck);
  const page = await (await browser.newContext({ viewport: { width: 1366, height: 768 } })).newPage();
  await page.goto(`${server.url}/controller`);
  await page.getByRole('tab', { name: 'Switcher' }).click();
  const panel = page.locator('.switcher');
  await panel.getByLabel('Switcher').selectOption({ label: 'Truck' });
  await panel.getByRole('button', { name: 'Layouts' }).click();
  await panel.getByRole('button', { name: 'V2 · Two Shot' }).click();
  await panel.getByLabel('Built on').getByText('Its own M/E').waitFor({ state: 'attached' });
  // Compares the chosen tile with the scrolling list around it. For a list at y 100 with height
  // 300, a tile at 350 with height 50 ends at 400 and passes; one ending at 402 fails, as a single
  // pixel is allowed for rounding.
  const [list, tile] = await Promise.all(['.thumbs', '.at'].map((part) => panel.locator(part).boundingBox()));
  assert.ok(tile!.y >= list!.y && tile!.y + tile!.height <= list!.y + list!.height + 1);

  await page.getByRole('tab', { name: 'Templates' }).click();
  // Connections are broken off before the reload, so the new page never gets an answer until the
  // handler is cleared. The key must then recover without another reload.
  tricaster.instead.set('/', (request) => request.destroy());
  await page.reload();
  const key = (says: string) => page.getByRole('button', { name: `F8 Cut ${says}` }).waitFor();
  await key('The switcher does not answer');
  tricaster.instead.clear();
  await key('No input chosen');
});

test('a choice on one switcher is never cut on another that has taken its place, and a renamed input shows its new name', async (t) => {
  // A second switcher of the same kind, where input3 bears another name. That makes the button
  // 'Touchline' proof that the panel shows this one. It is closed through t.after, so also when
  // the test fails.
  const van = await startTricaster('127.0.0.3');
  t.after(() => van.close());
  van.states.set('input3_long_name', 'Touchline');
  const stored = { name: 'Stadium', url: tricaster.url, sourceType: 'tricaster', showOnSwitcher: true };
  const [, { connection }] = await ask(server.url, 'POST /api/tricaster-connections', {}, stored);
  const page = await (await browser.newContext()).newPage();
  await page.goto(`${server.url}/controller`);
  const panel = page.locator('.switcher');
  const key = (says: string) => page.getByRole('button', { name: `F8 Cut ${says}` }).waitFor();
  await page.getByRole('tab', { name: 'Switcher' }).click();
  await panel.getByLabel('Switcher').selectOption({ label: 'Stadium' });
  await panel.getByRole('button', { name: 'Guest' }).click();
  // The input was chosen under its old name, and the key must follow the new one. The name is not
  // set back on the shared switcher, so a test added after this one can't look for 'Guest' there.
  tricaster.states.set('input3_long_name', 'Minister');
  await page.getByRole('tab', { name: 'Switcher' }).click();
  await key('Minister to program');

  // somebody enters another address elsewhere
  await ask(server.url, `PUT /api/tricaster-connections/${connection.id}`, {}, { ...stored, url: van.url });
  // Counted after the address has changed: from here on the old switcher may receive nothing more.
  const cutsBefore = tricaster.received.length;
  await key('The switcher has another address');
  // This press comes while the choice still belongs to the old address and must cut nowhere. If it
  // did, van.received would hold two commands, or the old switcher's count would have grown.
  await page.keyboard.press('F8');
  await panel.getByRole('button', { name: 'Touchline' }).click();
  await page.keyboard.press('F8');
  await panel.getByText('It was cut to program').waitFor();
  assert.deepEqual(van.received, ['main_a_row_named_input=input3']);
  assert.equal(tricaster.received.length, cutsBefore);
});
