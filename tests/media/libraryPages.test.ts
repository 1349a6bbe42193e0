import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { Browser, Page } from 'playwright-core';
import { postJson } from '../support/accounts.ts';
import { type RecordLibraryStandIn, startRecordLibrary } from '../support/devices/recordLibrary.ts';
import { launchBrowser } from '../support/launchBrowser.ts';
import { startDesk } from '../support/startDesk.ts';
import type { TestServer } from '../support/startTestServer.ts';

// What an operator sees of a record library that others change at the same time.
let server: TestServer;
let library: RecordLibraryStandIn;
let browser: Browser;
let page: Page;
let boats: string;
let clip: string;

before(async () => {
  const desk = await startDesk();
  server = desk.server;
  clip = join(server.folder, 'Boats.mp4');
  execFileSync('ffmpeg', ['-loglevel', 'error', '-f', 'lavfi', '-i', 'testsrc2=size=320x180:duration=4', clip]);
  library = await startRecordLibrary();
  // Of these two tags the page is to show 'harbour' alone; the other must survive every edit made
  // there.
  boats = library.records.addAsset({ path: clip, tags: ['nxt-camera', 'harbour'] });
  const [{ url, fingerprint }] = library.addresses;
  const auth = `${library.username}:${library.password}`;
  // The fingerprint is sent along, so the main address counts as approved from the beginning and
  // the first test needs to approve the second one only.
  const entry = { name: 'Archive', url, sourceType: 'record_library', auth, certificateFingerprint: fingerprint };
  await postJson(`${server.url}/api/tricaster-connections`, entry, desk.operator.headers);
  browser = await launchBrowser();
  page = await browser.newPage({ viewport: { width: 1366, height: 768 } });
  await page.goto(`${server.url}/controller`);
});
after(async () => {
  // Setting up may have failed halfway, so whatever wasn't started is passed over.
  await browser?.close();
  await server?.stop();
  library?.close();
});

const press = (name: string | RegExp) => page.getByRole('button', { name, exact: true }).click();

test('a second address joins the first, one is locked for a broadcast, and a changed certificate is approved anew', async () => {
  const [main, second] = library.addresses;
  await press('Set up');
  await press('Connections');
  await press(/^Archive/);
  await page.getByLabel('Second', { exact: true }).fill(second.url);
  // Each address has such a button; the last belongs to the second address, which was just filled
  // in.
  await page.getByRole('button', { name: 'Review certificate' }).last().click();
  await press('Approve');
  await page.getByText('Main address is in use').waitFor();
  await press('Lock for a broadcast');
  await page.getByRole('button', { name: 'Main address locked' }).waitFor();
  // While the address is locked, the connection can't be edited either, here shown by its name
  // field.
  assert.ok(await page.getByLabel('Name', { exact: true }).isDisabled());
  await press('Main address locked');
  await page.getByText('Main address is in use').waitFor();

  main.renew();
  second.renew();
  // A connection that is already open would go on under the old certificate. Cutting it forces a
  // new handshake, in which the new certificate is seen.
  library.dropSockets();
  await press('Test');
  await page.getByText('shows another certificate than the approved one').waitFor();
  await page.getByRole('button', { name: 'Review certificate' }).first().click();
  await page.getByText('It isn’t the one that was approved').waitFor();
  await press('Approve');
  // The one clip is Boats, so the library is being read again after the approval.
  await page.getByText('1 clip', { exact: true }).waitFor();
  await press('Close');
});

test('an asset whose file is gone isn’t offered, and one of which the library can’t say that is', async () => {
  // Nothing is ever written to this path, so neither asset has a file there.
  const missing = join(server.folder, 'Missing.mp4');
  const [gone, unsure] = ['Gone', 'Unsure'].map((title) =>
    library.records.addAsset({ path: missing, title, fileId: `${title}.mp4`, duration: 4 }),
  );
  // For this file the library answers with an error rather than with 'not found'. That is no proof
  // of absence, so the asset has to stay.
  library.instead.set('Unsure.mp4', (_request, response) => void response.writeHead(503).end());
  let release = () => {};
  // Holds back the request that checks the files until the test releases it. Otherwise Gone could
  // vanish before it was ever seen, and the wait for it would fail.
  const released = new Promise<void>((resolve) => {
    release = resolve;
  });
  await page.route('**/media?*verifyRecordFiles=1', async (route) => {
    await released;
    await route.continue();
  });
  await page.getByRole('tab', { name: 'Media' }).click();
  const tile = (name: string) => page.getByRole('button', { name, exact: true });
  await tile('Gone').waitFor();
  release();
  // Its disappearance also shows that the check has come through, so Unsure is looked for after it
  // and not merely before it was judged.
  await tile('Gone').waitFor({ state: 'detached' });
  await tile('Unsure').waitFor();
  // Both assets are marked as deleted in the library, so they don't stand among the clips of the
  // tests that follow.
  for (const asset of [gone, unsure]) library.records.change(`${asset}:general.tags`, { value: ['nxt-deleted'] });
});

test('tags of others are never overwritten, a change is found at once, and a clip that others use is hidden after a second question', async () => {
  await page.getByRole('tab', { name: 'Media' }).click();
  const tile = page.getByRole('button', { name: 'Boats', exact: true });
  await tile.hover();
  await press('About Boats');
  const tags = page.getByLabel('Tags', { exact: true });
  // Leaving the field is what stores the tags; filling it alone doesn't.
  const save = async (text: string) => {
    await tags.fill(text);
    await tags.blur();
  };
  await tags.waitFor();
  assert.equal(await tags.inputValue(), 'harbour');
  // Somebody else adds a tag while the field still shows the old list, and the new tag has a comma
  // in it.
  library.records.change(`${boats}:general.tags`, { value: ['nxt-camera', 'harbour', 'pier, north'] });
  // This edit starts from the outdated list. Were it stored, 'pier, north' would be lost.
  await save('harbour, regatta');
  await page.getByText('Somebody else has changed the tags of Boats').waitFor();
  // The field now shows the tags as they are in the library, with quotes around the one that has a
  // comma, since a bare comma would split it in two.
  await page.locator(`input[aria-label="Tags"][value='harbour, "pier, north"']`).waitFor();
  await save('harbour, "pier, north", regatta');
  await page.getByLabel('Find media').fill('#regatta');
  await page.getByRole('button', { name: '#regatta' }).waitFor();
  await tile.waitFor();
  const { value } = library.records.valueOf(`${boats}:general.tags`);
  // The tag that the page never showed is still first, and the quoted one was stored as one tag.
  assert.deepEqual(value, ['nxt-camera', 'harbour', 'pier, north', 'regatta']);

  await page.getByLabel('Collection', { exact: true }).selectOption('New collection…');
  await page.getByLabel('Name of the collection').fill('Sea');
  await press('Make');
  await page.getByText('Added to Sea').waitFor({ state: 'attached' });
  // Its addresses are judged by what can be read there, and a new file can't be at once.
  library.records.addAsset({ path: clip, title: 'Quay' });
  // The first press asks, the second confirms, and the third answers the further question that
  // comes because the clip is in use elsewhere.
  await press('Hide in the library');
  await press('Hide it for everybody');
  await press('Hide it anyway');
  await tile.waitFor({ state: 'detached' });
});

test('a file is uploaded into the library, and one that has too many assets says so', async () => {
  // The search for '#regatta' is still in the field from the test before and would keep the
  // uploaded clip out of sight.
  await page.getByLabel('Find media').fill('');
  const upload = async () => {
    await press('Upload files or make a folder');
    await page.locator('.bring input[type="file"]').setInputFiles(clip);
  };
  await upload();
  await page.getByRole('button', { name: 'Boats', exact: true }).waitFor();
  library.records.claimedTotal = 10_001;
  await upload();
  await page.getByText('▲ Archive: Record library exceeds the 10000 item indexing limit').waitFor();
  // The clip that was listed before the refusal is still offered.
  await page.getByRole('button', { name: 'Boats', exact: true }).waitFor();
});
