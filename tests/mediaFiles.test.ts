/*
 * Drives the controller page in a browser and checks the outcome on disk, in two local folders
 * that are added as sources. One long test follows two uploaded files through the media tab, each
 * step starting from the state the previous one left. Waiting for something to appear or vanish on
 * the page comes before each look into a folder, because the page shows when the server is done.
 */
import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { Browser } from 'playwright-core';
import { postJson } from './support/accounts.ts';
import { launchBrowser } from './support/launchBrowser.ts';
import { startDesk } from './support/startDesk.ts';
import type { TestServer } from './support/startTestServer.ts';

// The files of the sources from the operator's side: brought in, described, moved, copied, sent elsewhere and deleted.
let server: TestServer;
let browser: Browser;
/**
 * The server's folder is read at each call, as it isn't known until the setup has run.
 */
const folderOf = (name: string) => join(server.folder, name);

before(async () => {
  ({ server } = await startDesk());
  browser = await launchBrowser();
  for (const name of ['Disk', 'Shared']) {
    mkdirSync(folderOf(name));
    const source = { name, url: folderOf(name), sourceType: 'local_folder' };
    await postJson(`${server.url}/api/tricaster-connections`, source);
  }
});
after(async () => {
  await browser?.close();
  await server?.stop();
});

test('files are uploaded, described, moved, copied, hidden, sent with the rundown and deleted', async () => {
  const page = await browser.newPage({ viewport: { width: 1366, height: 696 } });
  await page.goto(`${server.url}/controller`);
  await page.getByRole('tab', { name: 'Media' }).click();
  // Finds any button by its exact name, so it serves for menus and tabs as well as for media
  // tiles. Exactness keeps a file's tile apart from its About button.
  const tile = (name: string) => page.getByRole('button', { name, exact: true });
  const about = page.getByRole('region', { name: 'About this file' });
  const openAbout = async (name: string) => {
    await tile(name).hover();
    await tile(`About ${name}`).click();
  };

  await tile('Upload files or make a folder').click();
  await page.getByLabel('Put into').selectOption('Disk');
  await tile('New folder').click();
  await page.keyboard.type('Regatta');
  await page.keyboard.press('Enter');
  await page.getByText('No files here').waitFor();
  const files = ['boats.mp4', 'buoy.mp4'].map((name) => ({ name, mimeType: 'video/mp4', buffer: Buffer.from(name) }));
  await page.locator('input[type=file][multiple]').setInputFiles(files);
  await tile('boats.mp4').click();
  await tile('buoy.mp4').click();
  // Counting starts at 0, so this waits for the second row: both clicks have put their file into
  // the rundown.
  await page.locator('.run .row').nth(1).waitFor();
  assert.deepEqual(readdirSync(folderOf('Disk/Regatta')), ['boats.mp4', 'buoy.mp4']);

  await openAbout('boats.mp4');
  await about.getByText('In this rundown: row 1').waitFor();
  await about.getByLabel('Tags').fill('night, harbour');
  await page.locator('.clock').click(); // what was typed is stored also when the sheet closes over it
  await about.waitFor({ state: 'detached' });
  await page.getByLabel('Find media').fill('#night');
  // The other file vanishing shows that the search has taken effect; that the first one can still
  // be opened shows that its tag was stored.
  await tile('buoy.mp4').waitFor({ state: 'detached' });
  await openAbout('boats.mp4');
  await about.getByLabel('Folder').selectOption('No folder');
  // The rundown still has to find the file in row 1 after it has moved to another folder.
  await about.getByText('In this rundown: row 1').waitFor();
  await about.getByLabel('Name').fill('Opening');
  await page.keyboard.press('Enter');
  await tile('Opening').waitFor();
  // The new name is only a label: the tile says Opening, while the file on disk keeps its name.
  assert.deepEqual(readdirSync(folderOf('Disk')), ['Regatta', 'boats.mp4']);
  await about.getByRole('button', { name: 'Shared' }).click();
  // The pattern is anchored and looks at spans only, so it waits for the entry that appears once
  // the copy is there, not for a longer text containing the word.
  await about.locator('span', { hasText: /^ ?Shared$/ }).waitFor();
  assert.deepEqual(readdirSync(folderOf('Shared')), ['boats.mp4']);
  await about.getByRole('button', { name: 'Hide' }).click();
  await tile('Opening').waitFor({ state: 'detached' });
  await about.getByRole('button', { name: 'Show again' }).click();
  await tile('Opening').waitFor();

  // Removed behind the server's back, so that one of the two rundown files can't be sent. The
  // sending has to go on with the other and name the one that failed.
  rmSync(folderOf('Disk/Regatta/buoy.mp4'));
  await tile('Set up').click();
  await tile('Connections').click();
  await tile('Local copies').click();
  await page.getByLabel('Send to').selectOption('Shared');
  await tile('Send to shared storage').click();
  await page.getByText('1 file is on Shared').waitFor();
  await page.getByText('buoy.mp4: Source file is not available on this device').waitFor();
  await page.keyboard.press('Escape');

  await openAbout('Opening');
  await about.getByRole('button', { name: 'Delete' }).click();
  await about.getByRole('button', { name: 'Delete for good' }).click();
  await tile('Opening').waitFor({ state: 'detached' });
  // Deleting removes the file from its own source only: the copy on Shared stays, and so does the
  // folder Regatta, which is empty by now.
  assert.deepEqual([readdirSync(folderOf('Disk')), readdirSync(folderOf('Shared'))], [['Regatta'], ['boats.mp4']]);
  await page.close();
});
