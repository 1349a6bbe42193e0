/*
 * Works through the controller page in a real browser and compares what it shows with what lies in
 * the folders on disk. One server and one browser serve all tests, while each test opens a page of
 * its own. The two local sources Disk and Shared are made at the start, and files left in them by
 * one test are still there for the next, which some tests rely on. Where timing matters, requests
 * of the page are held, refused or answered by the test itself, so the order of events is fixed
 * and not left to chance.
 */
import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { Browser } from 'playwright-core';
import { postJson } from '../support/accounts.ts';
import { startRecordLibrary } from '../support/devices/recordLibrary.ts';
import { gate } from '../support/gate.ts';
import { launchBrowser } from '../support/launchBrowser.ts';
import { startDesk } from '../support/startDesk.ts';
import type { TestServer } from '../support/startTestServer.ts';

// The files of the sources from the operator's side: brought in, described, moved, copied, sent elsewhere and deleted.
let server: TestServer;
let browser: Browser;
/**
 * A function, because the folder of the server isn't known until it has started.
 */
const folderOf = (name: string) => join(server.folder, name);

before(async () => {
  ({ server } = await startDesk());
  browser = await launchBrowser();
  for (const name of ['Disk', 'Shared']) {
    // The folder is made before it is announced as a source.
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
  const tile = (name: string) => page.getByRole('button', { name, exact: true });
  const about = page.getByRole('region', { name: 'About this file' });
  const openAbout = async (name: string) => {
    await tile(name).hover();
    await tile(`About ${name}`).click();
  };

  await tile('Upload files or make a folder').click();
  await page.getByLabel('Put into').selectOption('Disk');
  // The answer to making a folder is held until the files have been chosen, so the upload is sure
  // to be asked for while the folder doesn't exist yet.
  const { isOpen: mayAnswer, open: answer } = gate();
  await page.route(/media-library\/collections$/, async (route) => {
    await mayAnswer;
    await route.continue();
  });
  await tile('New folder').click();
  await page.keyboard.type('Regatta');
  await page.keyboard.press('Enter');
  // Each file has its own name as content. Nothing here needs a real video.
  const files = ['boats.mp4', 'buoy.mp4'].map((name) => ({ name, mimeType: 'video/mp4', buffer: Buffer.from(name) }));
  await page.locator('input[type=file][multiple]').setInputFiles(files);
  answer(); // they are meant for the new folder, however long its source takes to make it
  // A click on a tile adds the clip to the rundown. The second row is awaited below, as rows count
  // from zero.
  await tile('boats.mp4').click();
  await tile('buoy.mp4').click();
  await page.locator('.run .row').nth(1).waitFor();
  // Both files lie in the new folder and not beside it, though they were chosen before it was
  // there.
  assert.deepEqual(readdirSync(folderOf('Disk/Regatta')).sort(), ['boats.mp4', 'buoy.mp4']);

  await openAbout('boats.mp4');
  await about.getByText('In this rundown: row 1').waitFor();
  // The next change fails once; the route then steps aside, so a second try gets through.
  await page.route(/\d\/media-library$/, (route) => route.abort(), { times: 1 });
  await about.getByLabel('Tags').fill('night, harbour');
  await page.keyboard.press('Enter');
  await page.getByText('boats.mp4 was not changed').waitFor();
  assert.equal(await about.getByLabel('Tags').inputValue(), 'night, harbour', 'it can be tried again');
  // The text is still in the field. Focusing it and clicking elsewhere makes the second try
  // without typing anything anew.
  await about.getByLabel('Tags').focus();
  await page.locator('.clock').click(); // what was typed is stored also when the sheet closes over it
  await about.waitFor({ state: 'detached' });
  await page.getByLabel('Find media').fill('#night');
  // Buoy has no such tag. Its leaving shows that the tags were stored and that the search uses
  // them.
  await tile('buoy.mp4').waitFor({ state: 'detached' });
  await openAbout('boats.mp4');
  await about.getByLabel('Folder').selectOption('No folder');
  // The clip keeps its row in the rundown although its file has moved to another folder.
  await about.getByText('In this rundown: row 1').waitFor();
  await about.getByLabel('Name').fill('Opening');
  await page.keyboard.press('Enter');
  await tile('Opening').waitFor();
  // The new name is a title: on disk the file has left Regatta but is still called boats.mp4.
  assert.deepEqual(readdirSync(folderOf('Disk')).sort(), ['Regatta', 'boats.mp4']);
  await about.getByRole('button', { name: 'Shared' }).click();
  // The button named Shared gives way to plain text once the copy is made, so this waits for the
  // copy before the folder is read.
  await about.locator('span', { hasText: /^ ?Shared$/ }).waitFor();
  assert.deepEqual(readdirSync(folderOf('Shared')), ['boats.mp4']);
  await about.getByRole('button', { name: 'Hide' }).click();
  await tile('Opening').waitFor({ state: 'detached' });
  // The sheet stays open while the tile is gone, which is what lets the file be shown again from
  // there.
  await about.getByRole('button', { name: 'Show again' }).click();
  await tile('Opening').waitFor();

  // Deleted behind the back of the server. Its row is still in the rundown, so sending has one
  // file that works and one that has to be reported.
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
  // Deleting takes the file from Disk alone: the copy in Shared and the emptied folder Regatta
  // remain.
  assert.deepEqual([readdirSync(folderOf('Disk')), readdirSync(folderOf('Shared'))], [['Regatta'], ['boats.mp4']]);
  await page.close();
});

test('the pool is shared and stands in the list of all media, where files have stars and tell when they are gone', async () => {
  const page = await browser.newPage({ viewport: { width: 1366, height: 768 } });
  await page.goto(`${server.url}/controller`);
  const key = (name: string) => page.getByRole('button', { name, exact: true });
  const setUp = async (part: string) => {
    await key('Set up').click();
    await key('Connections').click();
    await key(part).click();
  };
  await page.getByRole('tab', { name: 'Media' }).click();
  // Which of the two appears depends on what earlier tests left. Either shows that the list has
  // been loaded before the pool is changed.
  await key('boats.mp4').or(page.getByText('No files here')).waitFor();
  await setUp('Shared pool');
  await page.getByRole('switch', { name: 'This computer is the main server' }).click();
  // Which text appears depends on the network of the computer that runs the test, and both are
  // right.
  await page.getByText('On each other computer').or(page.getByText('This computer is in no network')).waitFor();
  const folder = await page.getByLabel('Folder of the pool').inputValue();
  // The files are put straight into the folder, so the pool learns of them from the scan that
  // follows.
  for (const name of ['ferry.mp4', 'pier.mp4']) writeFileSync(join(folder, name), name);
  await key('Scan again').click();
  await page.getByText('2 files').waitFor();
  await key('Close').click();

  // Puts the clip into the rundown.
  await key('ferry.mp4').click();
  await setUp('Local copies');
  await key('Fetch all files').click();
  await page.getByText('▲ boats.mp4: ').waitFor(); // it was deleted above, and still has its row
  await key('Close').click();

  await key('pier.mp4').hover();
  await key('About pier.mp4').click();
  await key('Favourite').click();
  // Waits for the pressed state, so that the star is stored before the list is filtered by it.
  await page.getByRole('button', { name: 'Favourite', exact: true, pressed: true }).waitFor();
  // The star has to work in the merged list and in the pool's own. The filter is switched on,
  // checked and switched off again, so the second round starts like the first.
  for (const source of ['All sources', 'Torva Media Pool']) {
    await page.getByLabel('Source').selectOption(source);
    await key('ferry.mp4').waitFor();
    await key('Favourites').click();
    await key('ferry.mp4').waitFor({ state: 'detached' });
    await key('pier.mp4').waitFor();
    await key('Favourites').click();
  }
  await page.getByLabel('Source').selectOption('All sources');

  rmSync(join(folder, 'ferry.mp4'));
  await setUp('Shared pool');
  await key('Scan again').click();
  await page.getByText('1 file', { exact: true }).waitFor();
  await key('Close').click();
  // The pool no longer counts the file, yet its tile stays and says what has become of it.
  await page.locator('.tile', { hasText: 'ferry.mp4' }).getByText('gone').waitFor();

  // A drop needs a DataTransfer that lives in the page, so it is made there and a handle to it is
  // kept. The block is passed as text, and its last expression is the result.
  const dropped = await page.evaluateHandle(`{
    const dropped = new DataTransfer();
    for (const name of ['notes.pdf', 'gulls.wav']) dropped.items.add(new File(['gulls'], name));
    dropped;
  }`);
  // Dropped files go to the source that is selected, so one that takes uploads is chosen first.
  await page.getByLabel('Source').selectOption('Shared');
  await page.dispatchEvent('.media', 'drop', { dataTransfer: dropped });
  await page.getByText('Only video, sound and pictures can be uploaded, not notes.pdf').waitFor();
  // One refused file doesn't hold up the other: the sound file of the same drop is uploaded.
  await key('gulls.wav').waitFor();
  await page.getByLabel('Source').selectOption('All sources');

  // the operator has a source of his own for the next folder, which is still there when the pool moves on
  for (const name of ['Ferries', 'Buoys']) {
    mkdirSync(folderOf(name));
    writeFileSync(folderOf(`${name}/${name}.mp4`), name);
  }
  // From here on Ferries.mp4 can be reached in two ways, through this source and soon through the
  // pool.
  const source = { name: 'Ferries', url: folderOf('Ferries'), sourceType: 'local_folder' };
  await postJson(`${server.url}/api/tricaster-connections`, source);
  // Exactly one tile: the first is there and a second isn't. Waiting for the first alone would
  // miss a file that is listed once for each of its sources.
  const isListedOnce = async (name: string) => {
    await key(`${name}.mp4`).first().waitFor();
    await key(`${name}.mp4`).nth(1).waitFor({ state: 'detached' });
  };
  // The pool moves to Ferries, where its file is also in the operator's source, and then to Buoys,
  // which no other source has.
  for (const name of ['Ferries', 'Buoys']) {
    await setUp('Shared pool');
    await page.getByLabel('Folder of the pool').fill(folderOf(name));
    await page.keyboard.press('Enter');
    await key('Close').click();
    await isListedOnce(name);
  }
  // The pool has moved on to Buoys, but the operator's own source still leads to this file.
  await isListedOnce('Ferries');
  await key('ferry.mp4').waitFor({ state: 'detached' }); // it was gone from a folder that the pool has left
  await page.close();
});

test('a file is shown that came while the page could not be told of it, or while nobody looked', async () => {
  const page = await browser.newPage();
  const { isOpen, open: openChannel } = gate();
  // The socket through which the server tells the page of changes is held open without being
  // connected, so nothing sent over it can arrive during the upload.
  await page.routeWebSocket(/socket\.io/, async (channel) => {
    await isOpen;
    channel.connectToServer();
  });
  await page.goto(`${server.url}/controller`);
  await page.getByRole('tab', { name: 'Media' }).click();
  const key = (name: string) => page.getByRole('button', { name, exact: true });
  await key('Upload files or make a folder').click();
  await page.getByLabel('Put into').selectOption('Disk');
  // Set up before the files are chosen, or a quick answer could be missed.
  const uploaded = page.waitForResponse(/media-library\/upload$/);
  const file = { name: 'untold.mp4', mimeType: 'video/mp4', buffer: Buffer.from('untold') };
  await page.locator('input[type=file][multiple]').setInputFiles(file);
  // The address of the real upload is kept, to be used again below without the page's own
  // controls.
  const address = (await uploaded).url();
  // The message about the file was sent before this connection existed. The page has to ask for
  // the list itself once it is connected.
  openChannel();
  await key('untold.mp4').waitFor();

  // With another tab in front, the media list isn't being looked at when the next file arrives.
  await page.getByRole('tab', { name: 'Templates' }).click();
  // Sent by a plain request, so the page's upload code never learns of it. The last expression is
  // a promise, which is awaited.
  await page.evaluate(`{
    const form = new FormData();
    form.append('files', new File(['unseen'], 'unseen.mp4'));
    fetch('${address}', { method: 'POST', body: form }).then((answer) => answer.json());
  }`);
  await page.getByRole('tab', { name: 'Media' }).click();
  await key('unseen.mp4').waitFor();
  await page.close();
});

test('a tile gets its picture when its source is back, and another one when the file was replaced', async () => {
  // The content is no real picture, as the route below answers for it. What counts is that the
  // file changes later, from three bytes to six.
  writeFileSync(folderOf('Shared/tide.png'), 'low');
  const page = await browser.newPage({ viewport: { width: 1366, height: 768 } });
  // The clock is replaced before the page loads, so its timers can be advanced by the test and no
  // real time is spent waiting.
  await page.clock.install();
  const answers = ['away', 'low', 'high'];
  // Each request for the picture takes the next answer: first a 404, then 'low', then 'high'.
  await page.route(/\/icon\?.*tide/, (route) => {
    const body = answers.shift();
    return body === 'away' ? route.fulfill({ status: 404 }) : route.fulfill({ contentType: 'image/png', body });
  });
  await page.goto(`${server.url}/controller`);
  // Prepared before the tab is opened, because the first request may follow at once.
  const refused = page.waitForResponse(/\/icon\?.*tide/);
  await page.getByRole('tab', { name: 'Media' }).click();
  await refused;
  // Far enough for the page to try again after the refusal, which takes the answer 'low'.
  await page.clock.fastForward(20_000);
  const picture = page.locator('.tile', { hasText: 'tide.png' }).locator('.pic');
  // The address of the picture in use is remembered, since the page makes another one for a new
  // picture. If the tile had none, this line would fail.
  const [low] = /blob:[^"]+/.exec((await picture.getAttribute('style')) ?? '')!;

  writeFileSync(folderOf('Shared/tide.png'), 'higher');
  await page.clock.fastForward(70_000); // nobody tells of it: it is listed again
  // Waits until the old address has left the style of the tile.
  await picture.and(page.locator(`:not([style*="${low}"])`)).waitFor();
  // An empty list proves that the third answer was fetched too, so the old picture wasn't merely
  // taken away.
  assert.deepEqual(answers, []);
  await page.close();
});

test('what is changed about a file never reaches an older one that had its place', async () => {
  // Shelf comes first, as its subfolders can't be made without it.
  for (const name of ['Shelf', 'Shelf/old', 'Shelf/new']) mkdirSync(folderOf(name));
  writeFileSync(folderOf('Shelf/opener.mp4'), 'first');
  const source = { name: 'Shelf', url: folderOf('Shelf'), sourceType: 'local_folder' };
  await postJson(`${server.url}/api/tricaster-connections`, source);
  const page = await browser.newPage({ viewport: { width: 1366, height: 768 } });
  await page.goto(`${server.url}/controller`);
  await page.getByRole('tab', { name: 'Media' }).click();
  await page.getByLabel('Source').selectOption('Shelf');
  const key = (name: string) => page.getByRole('button', { name, exact: true });
  // Moves the file and then gives it a title. Once the new title is shown, no tile is called
  // opener.mp4 any more, so the next file of that name can be found without doubt.
  const file = async (folder: string, name: string) => {
    await key('opener.mp4').hover();
    await key('About opener.mp4').click();
    await page.getByLabel('Folder', { exact: true }).selectOption(folder);
    await page.getByLabel('Name', { exact: true }).fill(name);
    await page.keyboard.press('Enter');
    await key(name).waitFor();
  };
  await file('old', 'First');
  await key('Upload files or make a folder').click();
  const second = { name: 'opener.mp4', mimeType: 'video/mp4', buffer: Buffer.from('second') };
  // The second file takes the path that the first has just left. Whatever is remembered under that
  // path must not pass from one to the other.
  await page.locator('input[type=file][multiple]').setInputFiles(second);
  await file('new', 'Second');
  const textIn = (folder: string) => readFileSync(folderOf(`Shelf/${folder}/opener.mp4`), 'utf8');
  // The titles didn't rename anything on disk, so both files are still opener.mp4. Their contents
  // show that the second move took the second file and left the first alone.
  assert.deepEqual([textIn('old'), textIn('new')], ['first', 'second']);
  await page.close();
});

test('the part of a clip that was chosen before its length was known still plays, of the whole file', async () => {
  // Four letters and no video, so a length can't be read from it; the route below supplies one.
  writeFileSync(folderOf('Disk/long.mp4'), 'long');
  const page = await browser.newPage({ viewport: { width: 1366, height: 768 } });
  const { isOpen: mayAnswer, open: answer } = gate();
  // The length is held back until both times are entered, which makes sure that they are chosen
  // while it is unknown.
  await page.route(/\/duration$/, async (route) => {
    await mayAnswer;
    await route.fulfill({ json: { duration: 60 } });
  });
  await page.goto(`${server.url}/controller`);
  await page.getByRole('tab', { name: 'Media' }).click();
  await page.getByRole('button', { name: 'long.mp4', exact: true }).click();
  // The times belong to the current row, so the new row has to be the current one before they are
  // typed.
  await page.locator('.run .row[aria-current]', { hasText: 'long.mp4' }).waitFor();
  for (const [label, time] of [
    ['From', '0:10'],
    ['To', '0:20'],
  ] as const) {
    await page.getByLabel(label, { exact: true }).fill(time);
    await page.keyboard.press('Enter');
  }
  answer();
  // From 0:10 to 0:20 are ten seconds, and the 60 seconds of the answer are shown as the whole.
  await page.getByText('0:10 of 1:00').waitFor();
  await page.close();
});

test('files stay listed as long as a connection leads to them, whatever becomes of others', async () => {
  mkdirSync(folderOf('Harbour'));
  writeFileSync(folderOf('Harbour/crane.mp4'), 'crane');
  // Two connections to one and the same folder, so the file has two ways to be listed.
  for (const name of ['East', 'West']) {
    const source = { name, url: folderOf('Harbour'), sourceType: 'local_folder' };
    await postJson(`${server.url}/api/tricaster-connections`, source);
  }
  const page = await browser.newPage({ viewport: { width: 1366, height: 768 } });
  await page.goto(`${server.url}/controller`);
  const key = (name: string) => page.getByRole('button', { name, exact: true });
  // Opens the settings of one source, does the given work there and closes them. The work has to
  // wait for its own answer, or closing could come before the change is made.
  const inSetUp = async (source: string, work: () => Promise<unknown>) => {
    await key('Set up').click();
    await key('Connections').click();
    await page.getByRole('button', { name: `${source} Local` }).click();
    await work();
    await key('Close').click();
  };
  // Gives back a function, as the work is to start when the settings are open and not when it is
  // named.
  const moveTo = (folder: string) => async () => {
    await page.getByLabel('Folder', { exact: true }).fill(folderOf(folder));
    // Listening starts before the click, so that the answer can't slip by.
    const answered = page.waitForResponse((answer) => answer.request().method() === 'PUT');
    await key('Save').click();
    await answered;
  };
  /** Each search has the catalog asked anew. */
  const isFoundBy = async (text: string) => {
    // The text is compared with the request, so only the answer to this very search counts. That
    // is why the searches below use different texts.
    const answered = page.waitForResponse((answer) => new URL(answer.url()).searchParams.get('q') === text);
    await page.getByLabel('Find media').fill(text);
    await answered;
    await key('crane.mp4').waitFor();
  };
  await page.getByRole('tab', { name: 'Media' }).click();
  await key('crane.mp4').waitFor();
  // No such folder is made, so East now leads nowhere. West still leads to the file.
  await inSetUp('East', moveTo('Nowhere'));
  await isFoundBy('cr');
  await inSetUp('East', async () => {
    await page.locator('.source').getByRole('button', { name: 'Delete' }).click();
    // Begins after the first press, which merely asks; the second press sends the deletion.
    const answered = page.waitForResponse((answer) => answer.request().method() === 'DELETE');
    await key('Delete for good').click();
    await answered;
  });
  await isFoundBy('cra');
  await inSetUp('West', moveTo('Shared'));
  // With East deleted and West turned elsewhere, no connection leads to the file any more, so now
  // it has to go.
  await key('crane.mp4').waitFor({ state: 'detached' });
  await inSetUp('West', moveTo('Harbour'));
  // It comes back as soon as one connection leads to it again.
  await key('crane.mp4').waitFor();
  await page.close();
});

test('what fits a search best comes first, until somebody chooses an order', async () => {
  // The two orders differ for these names: sorted by name 'old quay' stands before 'quay', while
  // the search for 'quay' fits the second better.
  for (const name of ['old quay.mp4', 'quay.mp4']) writeFileSync(folderOf(`Shared/${name}`), name);
  const page = await browser.newPage();
  await page.goto(`${server.url}/controller`);
  await page.getByRole('tab', { name: 'Media' }).click();
  const find = (text: string) => page.getByLabel('Find media').fill(text);
  // Builds a selector of neighbours, such as .tile:has-text("quay.mp4") + .tile:has-text("old
  // quay.mp4"). The shorter text is also found in the longer name, but as a single tile has the
  // longer one, the pair still matches in one order only.
  const inOrder = (...names: string[]) =>
    page.locator(names.map((name) => `.tile:has-text("${name}")`).join(' + ')).waitFor();
  await find('quay');
  await inOrder('quay.mp4', 'old quay.mp4');
  await page.getByLabel('Order').selectOption('Name');
  await inOrder('old quay.mp4', 'quay.mp4');
  // A new search must not undo the order that was chosen by hand.
  await find('qua');
  await page.getByRole('button', { name: 'quay.mp4', exact: true }).waitFor();
  await inOrder('old quay.mp4', 'quay.mp4');
  // The operator can return to the order that applied before any was chosen.
  await page.getByLabel('Order').selectOption('Best match');
  await inOrder('quay.mp4', 'old quay.mp4');
  await page.close();
});

test('the row of a clip from elsewhere tells whether its copy is on this computer', async (t) => {
  const library = await startRecordLibrary();
  // Registered at once, so the library is closed even when a later step fails.
  t.after(() => library.close());
  const clip = join(server.folder, 'harbour.mp4');
  writeFileSync(clip, 'harbour');
  // No title is given, so the tile is looked up below by the beginning of its name.
  library.records.addAsset({ path: clip, duration: 4 });
  const { url, fingerprint } = library.addresses[0];
  await postJson(`${server.url}/api/tricaster-connections`, {
    name: 'Archive',
    url,
    sourceType: 'record_library',
    certificateFingerprint: fingerprint,
    auth: `${library.username}:${library.password}`,
  });
  const page = await browser.newPage();
  await page.goto(`${server.url}/controller`);
  await page.getByRole('tab', { name: 'Media' }).click();
  await page.getByRole('button', { name: /^harbour/ }).click();
  const row = page.locator('.run .row', { hasText: 'harbour' });
  // A clip from a library can be in the rundown before its file has been fetched, and the row says
  // so.
  await row.getByTitle('Not on this computer').waitFor();
  // Selecting the row brings up the button that fetches its copy.
  await row.click();
  await page.getByTitle('Fetch a copy to this computer').click();
  // The mark of the same row changes without the page being loaded again.
  await row.getByTitle('Its copy is on this computer').waitFor();
  await page.close();
});
