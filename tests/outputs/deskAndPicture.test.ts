/*
 * Compares what a controller says is on air with the colour that receivers get from both outputs
 * of a whole desktop process. The setup imports one playlist whose films and pages carry a colour
 * in their names, and the receivers keep writing the latest colour of each output into a shared
 * record. A test starts a comparison, plays rows, waits for colours in that record, and finally
 * judges the longest disagreement. The tests use the same desktop one after the other, and the
 * last two rewrite film files that the playlist refers to.
 */
import assert from 'node:assert/strict';
import { type ChildProcess, execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { copyFileSync, mkdirSync, mkdtempSync, rmSync, truncateSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, type TestContext, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { Browser, Page } from 'playwright-core';
import { rowOf } from '../../app/pages/controller/model/clip.ts';
import type { MediaClip } from '../../app/shared/media.ts';
import { ask, postJson } from '../support/accounts.ts';
import { pressKey } from '../support/atController.ts';
import { launchBrowser } from '../support/launchBrowser.ts';
import type { SeenFrame } from '../support/ndiReceiver.ts';
import { watchOutput } from '../support/watchOutput.ts';
import { freePort, startDesktop, type WholeDesktop } from '../support/wholeDesktop.ts';

// What a controller says of both outputs, beside what their receivers get.
const home = mkdtempSync(join(tmpdir(), 'torva-home-'));
/**
 * The desktop gets this folder through its environment and each receiver as an argument; both
 * sides need the same one to find each other.
 */
const registry = join(home, 'ndi');
const clips = join(home, 'Clips');
let desktop: WholeDesktop;
let url: string;
let browser: Browser;
let controller: Page;
/**
 * Starts as an empty list, so the cleanup can go through it even when the setup failed before any
 * receiver was there.
 */
let receivers: ChildProcess[] = [];
const OUTPUTS = [1, 2] as const;
/** Seconds of a film of which no browser has all at once. */
const LONG = 60;
/** What the receivers have got last. */
const seen: Record<number, string> = { 1: 'nothing', 2: 'nothing' };

/** Pages that fill the picture with their colour, and addresses that give none. */
const site = createServer((request, response) => {
  // The first part of the path decides: /blue gives a page with a blue background, since the word
  // is used as a CSS colour.
  const [, word = ''] = request.url!.split('/');
  // Never answered, so the request stays open until one side closes it, and the page remains
  // loading.
  if (word === 'silence') return;
  if (word === 'nothing') response.statusCode = 204;
  if (word === 'film.zip') response.setHeader('Content-Disposition', 'attachment');
  if (word === 'desktop') response.setHeader('Location', `${url}/controller`).statusCode = 302;
  response.setHeader('Content-Type', 'text/html').end(`<title>Site</title><body style="background:${word}">`);
});

/** A dense one moves below its first lines, and is far larger than what a browser reads ahead. */
function makeFilm(name: string, colour: string, seconds: number, isDense = false): string {
  const path = join(clips, name);
  // Noise hardly compresses, which makes the file large. The band of 16 lines is drawn after it
  // and covers it, so the top of the picture keeps a plain colour that colourOf can recognise.
  const dense = isDense ? `,noise=alls=100:allf=t,drawbox=color=${colour}:h=16:t=fill` : '';
  const size = isDense ? '640x360' : '320x180';
  const picture = ['-f', 'lavfi', '-i', `color=${colour}:size=${size}:rate=25:duration=${seconds}${dense}`];
  const codec = ['-pix_fmt', 'yuv420p', '-c:v', 'libx264', '-preset', 'ultrafast', '-movflags', '+faststart'];
  execFileSync('ffmpeg', ['-y', '-loglevel', 'error', ...picture, ...codec, path]);
  return path;
}

/**
 * The bytes come as blue, green, red, so 0, 0, 255 is red. The limits leave room for small shifts
 * from encoding, and any other pixel counts as a graphic, even a black one.
 */
function colourOf(pixel: SeenFrame['pixel']): string {
  if (!pixel) return 'nothing';
  const [blue = 0, green = 0, red = 0] = pixel;
  if (red > 200 && green < 40 && blue < 40) return 'red';
  if (blue > 200 && green < 40 && red < 40) return 'blue';
  return green > 200 && red < 40 && blue < 40 ? 'lime' : 'graphic';
}

/** What lies uppermost of all that the desk has on air on an output, by the words in its rows. */
const SAID = `(output) => {
  const loading = [...document.querySelectorAll('.run .row')].filter((row) => row.querySelector('.st')?.textContent === 'Loading');
  const names = [...document.querySelectorAll('.out' + output + ' .slots li:not(.soon) b')].map((name) => name.textContent);
  const seen = names.filter((name) => !loading.some((row) => row.textContent.includes(name)));
  const uppermost = seen.find((name) => !/page|film/.test(name)) ?? seen.find((name) => /page/.test(name)) ?? seen[0];
  return uppermost === undefined ? 'nothing' : (/^(red|blue|lime) /.exec(uppermost)?.[1] ?? 'graphic');
}`;

/**
 * One stretch in which desk and picture differed: ms is its length, and says and shows are the two
 * sides when it was last measured.
 */
interface Disagreement {
  output: number;
  ms: number;
  says: string;
  shows: string;
}

/** Compares desk and picture until it is called off. Tells what they disagreed about for longest. */
function compare(): () => Promise<Disagreement> {
  let longest: Disagreement = { output: 0, ms: 0, says: '', shows: '' };
  let isOver = false;
  const watch = async (output: number) => {
    // Moved forward by the time each question takes, so only time with a known answer counts: 300
    // ms since the last agreement, 200 of them spent asking, make 100.
    let agreedAt = performance.now();
    while (!isOver) {
      const asked = performance.now();
      const says = await controller.evaluate<string>(`(${SAID})(${output})`);
      // A busy machine answers late: what was said meanwhile nobody knows.
      agreedAt += performance.now() - asked;
      const shows = seen[output]!;
      if (says === shows) agreedAt = performance.now();
      const ms = performance.now() - agreedAt;
      // Grows with a disagreement that goes on, and is kept when a later one is shorter, so one
      // record covers both outputs.
      if (ms > longest.ms) longest = { output, ms, says, shows };
      await pause(20);
    }
  };
  const watching = Promise.all(OUTPUTS.map(watch));
  // Ending waits for the round that each output is in, so the result no longer changes and no
  // question is left running in the controller.
  return async () => {
    isOver = true;
    await watching;
    return longest;
  };
}

/**
 * Has no time limit of its own. It sees only the latest colour every 10 ms, so one that is gone
 * sooner can be missed.
 */
const until = async (output: number, colour: string) => {
  while (seen[output] !== colour) await pause(10);
};

const rowNamed = (name: string) => controller.locator('.run .row', { hasText: name });
/**
 * The name has to fit exactly one row, as Playwright won't click when several match. The key then
 * plays the row just chosen.
 */
async function play(name: string): Promise<void> {
  await rowNamed(name).click();
  await pressKey(controller, 'F1');
}

/**
 * May be called only once the site is listening, because its address is null before. What is in
 * more comes last and wins, as with duration 4 over 0.
 */
const page = (id: number, name: string, path: string, more = {}) => ({
  id,
  template: '__info__',
  fields: '',
  duration: 0,
  renderTarget: 'both',
  rowName: name,
  action: 'web',
  url: `http://127.0.0.1:${(site.address() as AddressInfo).port}/${path}`,
  priority: -1,
  ...more,
});

before(async () => {
  mkdirSync(registry);
  mkdirSync(clips);
  for (const [name, colour, seconds] of [
    ['red.mp4', 'red', 60],
    ['lime.mp4', 'lime', 3],
    ['blue.mp4', 'blue', LONG],
  ] as const)
    makeFilm(name, colour, seconds, colour === 'blue');
  // Chosen before the start, because the site's redirect and the requests below need the address
  // too.
  const PORT = await freePort();
  url = `http://127.0.0.1:${PORT}`;
  desktop = startDesktop(home, { PORT, TORVA_NDI_LOOPBACK_DIR: registry });
  // Both must be ready before going on: the pages in the playlist need the site's port, and the
  // receivers need streams to connect to.
  await Promise.all([once(site.listen(0, '127.0.0.1'), 'listening'), desktop.says(/Native output streams started/)]);
  browser = await launchBrowser();
  receivers = await Promise.all(OUTPUTS.map((output) => watchOutput(home, registry, output)));
  // Receivers are in the order of OUTPUTS, so index 0 belongs to output 1.
  for (const [at, receiver] of receivers.entries())
    receiver.on('message', ({ type, pixel }: SeenFrame) => {
      if (type === 'video') seen[at + 1] = colourOf(pixel);
    });
  const added = await postJson(`${url}/api/tricaster-connections`, {
    name: 'Clips',
    url: clips,
    sourceType: 'local_folder',
  });
  const { connection } = (await added.json()) as { connection: { id: number } };
  // The answer is a list, and the media listing is its second item.
  const [listing] = (await ask(url, `GET /api/tricaster-connections/${connection.id}/media`, {})).slice(1);
  // The row is built from the listed file; id, name and target come after the spread and replace
  // what it may hold.
  const film = (id: number, colour: string, seconds: number) => {
    const file = listing.clips.find(({ path }: MediaClip) => path.endsWith(`${colour}.mp4`));
    return { ...rowOf(file, seconds), id, rowName: `${colour} film`, renderTarget: 'both' };
  };
  // Each guest stands for 2 seconds. With offsets 0 and 3 a timeline gives a graphic, a second of
  // nothing, a graphic, and nothing again.
  const guest = (id: number, bucketId: string, startOffset: number) => ({
    id,
    template: 'RU3/RU3.html',
    fields: 'f0',
    f0: `Guest ${id}`,
    bucketId,
    startOffset,
    duration: 2,
    renderTarget: 'both',
    placement: '96,242,bottom-left',
  });
  // The names are part of the check, as the colour the desk claims is read from them. A “lime
  // page” that gives no page would count as lime if the desk called it on air.
  const playlist = [
    { id: 1, template: 'Start/Start.html', fields: 'f0', f0: 'Soon', duration: 0, renderTarget: 'both' },
    film(2, 'red', 60),
    ...[guest(3, 'morning', 0), guest(4, 'morning', 3), guest(5, 'evening', 0), guest(6, 'evening', 3)],
    page(7, 'blue page', 'blue'),
    ...['film.zip', 'nothing', 'desktop', 'silence'].map((path, at) => page(8 + at, `lime page ${at}`, path)),
    film(12, 'lime', 3),
    film(13, 'blue', LONG),
    page(14, 'red page', 'red', { duration: 4 }),
  ];
  await postJson(`${url}/api/playlist/import`, { playlist });
  controller = await browser.newPage({ viewport: { width: 1366, height: 1400 } });
  await controller.goto(`${url}/controller`);
  await rowNamed('blue film').waitFor();
});
after(async () => {
  for (const receiver of receivers) receiver.kill();
  await browser?.close();
  await desktop?.stop();
  // The request for silence may still be open, and close() alone would wait for it.
  site.closeAllConnections();
  site.close();
  // Comes after the desktop has stopped, since its files are in here. The retries help when a file
  // is still held for a moment.
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

/** A clip takes its moment to come, and a graphic to leave: on a quiet computer all of that is done within a second. */
const LASTING_MS = 5000;

/**
 * The longest disagreement is written down even when the test passes, so a slow drift towards the
 * limit can be seen.
 */
function agreed(t: TestContext, { ms, output, says, shows }: Disagreement): void {
  const words = `for ${Math.round(ms)} ms the desk said ${says} of output ${output}, which showed ${shows}`;
  t.diagnostic(words);
  assert.ok(ms < LASTING_MS, words);
}
const both = (colour: string) => Promise.all(OUTPUTS.map((output) => until(output, colour)));

test('an opener under a graphic that fills the picture, and what is left of them', async (t) => {
  const end = compare();
  await play('Soon');
  await both('graphic');
  await play('red film');
  await rowNamed('red film').getByText('ON AIR').waitFor();
  // Takes out the opener alone. The film went on air beneath it and must now be seen on both
  // outputs without being played again.
  await rowNamed('Soon').click();
  await pressKey(controller, 'F2');
  await both('red');
  // Held until both outputs are empty, and released only then.
  await controller.keyboard.down('F12');
  await both('nothing');
  await controller.keyboard.up('F12');
  agreed(t, await end());
});

test('two timelines, one after the other', async (t) => {
  const end = compare();
  for (const group of ['morning', 'evening']) {
    await controller
      .locator('.run')
      .getByText('2 rows on one timeline')
      .nth(group === 'morning' ? 0 : 1)
      .click();
    await pressKey(controller, 'F1');
    // Each step waits for both outputs, so an output that skipped the gap between the guests would
    // stop the test here.
    for (const colour of ['graphic', 'nothing', 'graphic', 'nothing']) await both(colour);
  }
  agreed(t, await end());
});

test('addresses that give no page, in place of a page that stands', async (t) => {
  const end = compare();
  // The blue page is set up anew each time, so each address has something to push out. The page
  // must go although nothing comes in its place.
  for (const at of [0, 1, 2]) {
    await play('blue page');
    await both('blue');
    await play(`lime page ${at}`);
    await both('nothing');
    await controller.getByText(`lime page ${at} did not load: its address gives no page`).waitFor();
  }
  await play('red page');
  await both('red');
  await play('lime page 3');
  await both('nothing');
  // This address never answers, so there is no failure to report: the row keeps loading until it
  // is taken out.
  await rowNamed('lime page 3').getByText('Loading').waitFor();
  await pressKey(controller, 'F2');
  await rowNamed('lime page 3').getByText('Loading').waitFor({ state: 'detached' });
  agreed(t, await end());
});

test('a film that was just replaced by a longer one plays to its end', async (t) => {
  const end = compare();
  // The playlist was imported with 3 seconds for this film. If the desk kept to that, the picture
  // would end after 3 of the 9.
  makeFilm('lime.mp4', 'lime', 9);
  await play('lime film');
  await both('lime');
  const began = performance.now();
  await both('nothing');
  const seconds = (performance.now() - began) / 1000;
  // The limit leaves 1.5 seconds for what is lost in starting and noticing, and is still far above
  // the old 3.
  assert.ok(seconds > 7.5, `${seconds}`);
  agreed(t, await end());
});

test('a film that becomes shorter while it plays ends after its last picture', async (t) => {
  const end = compare();
  // Made before the film is played, so that the time for encoding isn't measured. It is blue as
  // well, so only the end tells the two apart.
  const shorter = makeFilm('shorter.mp4', 'blue', 5);
  await play('blue film');
  await both('blue');
  const began = performance.now();
  truncateSync(join(clips, 'blue.mp4')); // so an export begins
  // Written into the same path while the film is on air, so the row still points at it and finds 5
  // seconds in place of 60.
  copyFileSync(shorter, join(clips, 'blue.mp4'));
  await both('nothing');
  const seconds = (performance.now() - began) / 1000;
  // Without noticing the change, the desk would hold the film for about 60 seconds; anything under
  // 50 shows that it followed the file.
  assert.ok(seconds < LONG - 10, `${seconds}`);
  agreed(t, await end());
});
