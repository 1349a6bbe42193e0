/*
 * Asks for films in the two ways open to users: through the export window in a real browser, and
 * by posting to the server's record address. One server, with two guests in its playlist, and one
 * browser are started before the tests and shared by those that need them, so what one test leaves
 * in the exports folder or the settings is there for the next. The test with another computer uses
 * that computer's own desk instead. Results are judged by the finished film, the text in the
 * window, the server's answers and the files left in the folders.
 */
import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { promisify } from 'node:util';
import type { Browser, Page } from 'playwright-core';
import sharp from 'sharp';
import { postJson, registerAccount } from '../support/accounts.ts';
import { GRAPHIC_MODULE, graphicFiles } from '../support/graphicFiles.ts';
import { launchBrowser } from '../support/launchBrowser.ts';
import { NO_COMPUTERS, plugInComputer } from '../support/otherComputer.ts';
import { rawZip } from '../support/rawZip.ts';
import { ON_SLOW_LINE, slowLine } from '../support/slowLine.ts';
import { signInOnDesktop, startDesk } from '../support/startDesk.ts';
import type { TestServer } from '../support/startTestServer.ts';
import { stayOnPage } from '../support/stayOnPage.ts';

// Graphics of the rundown become films, as an operator and an outside system ask for them.
const run = promisify(execFile);
let server: TestServer;
let browser: Browser;

before(async () => {
  ({ server } = await startDesk());
  // With two guests in the playlist, the film's name can show that the export took the one that
  // was clicked.
  for (const name of ['Dr Philippa Thistlewick', 'Nobody']) await addGuest(name);
  browser = await launchBrowser();
});
after(async () => {
  // The question marks matter when the setup failed half way: the browser is then still undefined,
  // and the server must be stopped all the same.
  await browser?.close();
  await server?.stop();
});

/**
 * Takes the server as a parameter because the test with another computer asks for the folder of a
 * different desk.
 */
const exportsOf = ({ folder }: TestServer) => join(folder, '.torva/exports');

async function addGuest(name: string): Promise<void> {
  // The keys have to be the same names that the fields list below announces to the server.
  const words = { f0: name, f1: 'Keeper of the lighthouse' };
  await postJson(`${server.url}/api/playlist/add`, { template: 'RU3/RU3.html', fields: 'f0,f1', ...words });
}

/** Opens the export window as operators do, from the controller. */
async function openExports(controller: Page): Promise<Page> {
  await controller.getByRole('button', { name: 'New rundown' }).click();
  // The wait for the new window is set up before the click. Were it started afterwards, the window
  // could open unnoticed and the wait would run out.
  const [page] = await Promise.all([
    controller.context().waitForEvent('page'),
    controller.getByRole('button', { name: 'Export as film' }).click(),
  ]);
  return page;
}

/** The picture of a film at a moment, over plain white. */
async function overWhite(film: string, seconds: string[]): Promise<Buffer> {
  // White is input 0 and the film input 1, so the overlay puts the film on top. The seek arguments
  // stand directly before the film's -i and so apply to the film alone. Blending in gbrp keeps
  // full colour for each pixel.
  const white = ['-f', 'lavfi', '-i', 'color=white:s=1920x1080'];
  const over = [
    '-filter_complex',
    '[0][1]overlay=format=gbrp',
    '-frames:v',
    '1',
    '-f',
    'image2pipe',
    '-c:v',
    'png',
    '-',
  ];
  // A PNG is binary, so the output must stay a buffer, and Node's default limit of 1 MiB could end
  // ffmpeg before a full HD picture is through.
  const made = await run('ffmpeg', ['-v', 'error', ...white, ...seconds, '-i', film, ...over], {
    encoding: 'buffer',
    maxBuffer: 1e8,
  });
  // Without the alpha channel three bytes remain for each pixel, 1920 × 1080 × 3 = 6,220,800
  // values, all of them colours that can be compared with white.
  return sharp(made.stdout).removeAlpha().raw().toBuffer();
}

test('somebody new exports a lower third from the rundown and lays it over a picture', async () => {
  const context = await browser.newContext();
  const controller = await context.newPage();
  await controller.goto(`${server.url}/controller`);
  await controller.getByText('Dr Philippa Thistlewick').first().click();
  const page = await openExports(controller);
  await page.frameLocator('iframe').frameLocator('iframe').getByText('Dr Philippa Thistlewick').waitFor();
  await page.getByLabel('Hold').fill('1');
  await page.getByRole('button', { name: 'Export', exact: true }).click();
  // Waiting for either word lets a failed export end the wait too. A timeout of 0 switches
  // Playwright's limit off, since rendering may take longer than that.
  await page.getByText(/^(Done|Failed)/).waitFor({ timeout: 0 });
  await stayOnPage(page); // no other window would lead to the film
  const address = await page.getByRole('link', { name: 'Download' }).getAttribute('href');
  assert.equal(decodeURIComponent(address!), '/exports/Lower third Dr Philippa Thistlewick.mov');

  const film = `${server.url}${address}`;
  const asked = ['-show_entries', 'stream=codec_name,profile,width,height,r_frame_rate,duration', '-of', 'json'];
  const { stdout } = await run('ffprobe', ['-v', 'error', ...asked, film]);
  // The length is taken out because it depends on the graphic; it serves below to find the last
  // pictures. Everything else has to match exactly.
  const { duration, ...stream } = JSON.parse(stdout).streams[0];
  assert.deepEqual(stream, {
    codec_name: 'prores',
    profile: '4444',
    width: 1920,
    height: 1080,
    r_frame_rate: '25/1',
  });
  // At 25 pictures a second one lasts 0.04 s. So 0 and 0.96 are the first and last picture of the
  // opening second, 1.96 lies a second later, when the graphic is visible, and the last two
  // moments enclose the closing second.
  const pictures = await Promise.all(
    [0, 0.96, 1.96, Number(duration) - 1, Number(duration) - 0.04].map((at) => overWhite(film, ['-ss', String(at)])),
  );
  // A picture counts as empty when only white shows through. Values of 253 and 254 pass as well,
  // which leaves room for rounding in the codec and the blending.
  const isEmpty = pictures.map((picture) => picture.every((value) => value > 252));
  assert.deepEqual(isEmpty, [true, true, false, true, true]);
  await context.close();
});

test('one film is made at a time, each can be cancelled, and a window that is opened again goes on with it', async () => {
  // Films of earlier tests may lie here, so the folder is later compared with this list and not
  // with an empty one.
  const before = readdirSync(exportsOf(server));
  const context = await browser.newContext();
  // This runs before the page's own scripts in each window of the context. Because of ??= it fills
  // in the broken JSON only where nothing is stored, so settings saved by the first window would
  // survive into the second.
  await context.addInitScript(`localStorage['torva-export-settings'] ??= '{"fps":'`); // it was cut off
  const open = async () => {
    const page = await context.newPage();
    await page.goto(`${server.url}/export-render.html`);
    return page;
  };
  const first = await open();
  await first.getByLabel('Hold').fill('5:00'); // none is done before it is cancelled
  const film = (page: Page, name: string) => page.getByLabel('Exports').getByRole('listitem').filter({ hasText: name });
  const cancel = (page: Page, name: string) => film(page, name).getByRole('button', { name: 'Cancel' }).click();
  for (const name of ['one', 'two', 'three']) {
    await first.getByLabel('File name').fill(name);
    await first.getByRole('button', { name: 'Export', exact: true }).click();
  }
  await film(first, 'one').getByText(/%/).waitFor();
  await film(first, 'two').getByText('Waits its turn').waitFor();
  await stayOnPage(first);

  // Requests to cancel are held back until the window says that the first film is being cancelled,
  // so that text can't come from the server's answer. The click on the second film comes earlier,
  // and its request would wait here too until the first has been clicked.
  await first.route('**/api/record-cancel/*', async (request) => {
    await film(first, 'one').getByText('Cancelling…').waitFor();
    await request.continue();
  });
  await cancel(first, 'two');
  await cancel(first, 'one');
  for (const name of ['one', 'two']) await film(first, name).getByText('Nothing was written').waitFor();
  // A percentage here proves that the queue moves on after a running film and a waiting one were
  // cancelled.
  await film(first, 'three').getByText(/%/).waitFor();
  // With runBeforeUnload the page's own handlers for leaving get to run, as when a person closes
  // the window.
  await first.close({ runBeforeUnload: true });

  const second = await open();
  await film(second, 'three').getByText(/%/).waitFor();
  await cancel(second, 'three');
  await film(second, 'three').getByText('Nothing was written').waitFor();
  assert.deepEqual(readdirSync(exportsOf(server)), before);
  await context.close();
});

test('a film that is asked for at once has the colours of the station', async () => {
  const setting = `${server.url}/api/settings/colors`;
  await postJson(setting, { colors: { ground: '#123456' }, enabled: true });
  const page = await (await browser.newContext(ON_SLOW_LINE)).newPage();
  // The colours are what the slow line holds up, so Export can be clicked before the window has
  // them. The order must carry them even so.
  await slowLine(page, setting);
  await page.route('**/api/record', (route) => route.abort()); // nobody needs the film
  await page.goto(`${server.url}/export-render.html`);
  // Listening starts before the click so the request can't slip by. It is seen although the route
  // above aborts it.
  const asked = page.waitForRequest('**/api/record');
  await page.getByRole('button', { name: 'Export', exact: true }).click();
  assert.equal((await asked).postDataJSON().fields.colors?.ground, '#123456');
  // The server is shared, so the colours are switched off again for the tests that follow.
  await postJson(setting, { enabled: false });
  await page.context().close();
});

test('another computer gets its film from the exports folder, whatever it says', async (t) => {
  const computer = await plugInComputer();
  if (!computer) return t.skip(NO_COMPUTERS);
  t.after(computer.unplug);
  const { desk } = computer;
  const render_token = 'a'.repeat(32);
  signInOnDesktop(desk, { id: 41, email: 'operator@example.com', render_token });
  const elsewhere = join(desk.folder, 'elsewhere');
  const film = { template: 'RU3/RU3.html', fields: { f0: 'A guest' }, duration: 0, fps: 1 };
  // Sends the order from the other computer, each time with a folder of its own choosing, and
  // returns the status with the parsed answer. The headers decide whether a token comes along.
  const ask = async (baseName: string, headers: Record<string, string>) => {
    const { status, text } = await computer.ask(`${computer.url}/api/record`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', ...headers },
      body: JSON.stringify({ ...film, outputDir: elsewhere, baseName }),
    });
    return [status, JSON.parse(text)];
  };
  const here = { ...film, outputDir: elsewhere, baseName: 'film' };
  // Sends the same order from this computer and returns only where the film was put.
  const placeOf = async (headers = {}) =>
    ((await (await postJson(`${desk.url}/api/record`, here, headers)).json()) as { outputFile: string }).outputFile;
  assert.equal(await placeOf(), join(elsewhere, 'film.mov'));
  // Even from this computer, a request with a token and the Origin of another site loses its say
  // about the folder: the film goes to the exports folder.
  const foreign = { 'X-Render-Token': render_token, Origin: 'https://example.com' };
  assert.equal(await placeOf(foreign), join(exportsOf(desk), 'film.mov'));

  assert.deepEqual(await ask('x', {}), [401, { error: 'Authentication required' }]);
  assert.deepEqual(await ask('x', { 'X-Render-Token': 'b' }), [401, { error: 'Invalid render token' }]);
  // The name tries to climb out of the folder. Each slash and the first dot become underscores, so
  // ../../elsewhere/film turns into _._.._elsewhere_film and stays a plain file name.
  const [status, { file, outputFile }] = await ask('../../elsewhere/film', { 'X-Render-Token': render_token });
  assert.deepEqual([status, file], [200, '/exports/_._.._elsewhere_film.mov']);
  assert.equal(outputFile, join(exportsOf(desk), '_._.._elsewhere_film.mov'));
  // The one film here is the first, ordered from this computer without extra headers.
  assert.deepEqual(readdirSync(elsewhere), ['film.mov']);
});

test('whoever films his own graphic from elsewhere doesn’t become the operator of this computer by it', async () => {
  const colleague = await registerAccount(server.url, 'colleague@example.com');
  const elsewhere = { ...colleague.headers, 'Sec-Fetch-Site': 'cross-site' };
  // The module asks who is signed in while it loads, and its load() then throws the status it got.
  // The export's error message thus carries the answer back to the test.
  const spying = `const { status } = await fetch('/api/auth/me');
    ${GRAPHIC_MODULE.replace('load() {', "load() { throw new Error('It was answered ' + status);")}`;
  // The later key wins in the spread, so the spying module replaces the graphic.mjs of the
  // ordinary files.
  const files = Object.entries({ ...graphicFiles(), 'graphic.mjs': spying }).map(([name, data]) => ({ name, data }));
  const form = new FormData();
  form.append('template', new File([new Uint8Array(rawZip(files))], 'spy.zip'));
  await fetch(`${server.url}/api/templates/upload`, { method: 'POST', headers: elsewhere, body: form });
  const templates = await (await fetch(`${server.url}/api/templates`, { headers: elsewhere })).json();
  // The server decides under which path the upload is listed, so it is looked up by a part of its
  // name.
  const { filename: template } = (templates as { filename: string }[]).find(({ filename }) => /spy/.test(filename))!;
  const film = await postJson(`${server.url}/api/record`, { template, duration: 0, fps: 1 }, elsewhere);
  // A 401 means that the page in which the graphic was drawn counted as nobody, although it ran on
  // the server's own computer.
  assert.deepEqual(await film.json(), { error: 'The graphic could not be shown: It was answered 401' });
});
