/*
 * Takes a desktop through a show of random keys and a rest, and checks that pictures and sound
 * keep coming and that no large process grows by a fifth or more. The show is one promise that the
 * picture watch and the sound watch both wait for, so they cover the same time. Memory is taken in
 * the middle of it and again after the rest. The baselines come from the same run: the seconds
 * before the first key, and the memory once settled.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { loadavg, tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { postJson } from '../tests/support/accounts.ts';
import type { Row } from './report.ts';
import { addFolder, makeClip } from './support/clipDesktop.ts';
import { PAGES, pressKeys } from './support/hastyOperator.ts';
import { memoryOf } from './support/memoryOf.ts';
import { openWatchedDesktop } from './support/watchedDesktop.ts';

export const name = 'A long show: five random keys a second, then rest';

const CLIPS = ['harbour.mp4', 'ferry.mp4', 'market.mp4'];
/** In minutes: by then everything has been loaded once. */
const SETTLED = 2;
const STANDS_MS = 300;
/** Sound comes in pieces of this length. */
const PIECE_MS = 200;
/** Browsers clean up now and then: so long their memory is looked at. */
const LOOKS = 30;
const SMALL_MB = 40;

/**
 * The defaults make 300 keys a minute, five a second. `minutes` has to be more than `SETTLED`,
 * because the difference is the length of the second part.
 */
export async function run([count = '900', minutes = '3', rest = '0.5']: string[]): Promise<Row[]> {
  const folder = mkdtempSync(join(tmpdir(), 'torva-clips-'));
  for (const clip of CLIPS) makeClip(join(folder, clip), 20);
  const site = createServer((_request, response) => {
    response.setHeader('Content-Type', 'text/html').end('<body style="background: teal"><marquee>Ferries today');
  }).listen(0, '127.0.0.1');
  const { url, desktop, play, watch, listen, close } = await openWatchedDesktop();
  const connectionId = await addFolder(`${url}/api/tricaster-connections`, folder);
  // The site listens on a port that the system chose, and `address()` knows it only once the site
  // is listening, so the rows are built after the awaits above.
  await postJson(`${url}/api/playlist/import`, {
    playlist: PAGES.map((id) => pageRow(id, site.address() as AddressInfo)),
  });
  await play(['Ticker']); // something always moves
  await pause(5000);

  const quiet = await Promise.all([watch(() => pause(5000)), listen(() => pause(5000))]);
  const desk = { url, clips: { connectionId, folder, names: CLIPS } };
  let settled: Held = new Map();
  // Begins at once. With the defaults it presses 600 keys in two minutes and 300 in the third.
  const show = (async () => {
    const aMinute = Number(count) / Number(minutes);
    await pressKeys(desk, aMinute * SETTLED, SETTLED);
    // Takes about half a minute without any keys, while pictures and sound are still being
    // watched.
    settled = await heldBy(desktop.process.pid!);
    const left = Number(minutes) - SETTLED;
    await pressKeys(desk, aMinute * left, left);
    // The rest belongs to the show, so a picture that stands still during it counts too.
    await pause(Number(rest) * 60_000);
  })();
  const during = await Promise.all([watch(() => show), listen(() => show)]);
  const held = await heldBy(desktop.process.pid!);
  await close();
  site.close();
  rmSync(folder, { recursive: true });
  return [...stands(during, quiet), ...grown(held, settled)];
}

const pageRow = (id: number, { port }: AddressInfo) => ({
  id,
  template: '__info__',
  fields: '',
  duration: 0,
  renderTarget: 1,
  rowName: `Page ${id}`,
  action: 'web',
  url: `http://127.0.0.1:${port}/${id}`,
  priority: -1,
});

type Times = number[][];

const stands = (during: [Times, Times], quiet: [Times, Times]): Row[] =>
  [0, PIECE_MS].map((piece, at) => {
    // A piece of sound takes 200 ms by itself, which is no gap: 550 ms between two pieces counts
    // as 350 and is over the limit. For pictures nothing is taken off.
    const [longest, before] = [during, quiet].map((times) => Math.max(...times[at]!.flat().map((ms) => ms - piece)));
    const often = during[at]!.flat().filter((ms) => ms - piece > STANDS_MS).length;
    return {
      what: at === 0 ? 'longest that a picture stood' : 'longest gap in the sound',
      measured: `${(longest! / 1000).toFixed(2)} s (${often} times over ${STANDS_MS / 1000} s; load ${loadavg()[2]!.toFixed(0)})`,
      baseline: `${(before! / 1000).toFixed(2)} s (before the first key)`,
      target: `under ${STANDS_MS / 1000} s`,
      reached: longest! < STANDS_MS,
    };
  });

type Held = Map<string, number>;

/** What each process holds in the middle of half a minute. */
async function heldBy(desktop: number): Promise<Held> {
  const looks: Held[] = [];
  for (let look = 0; look < LOOKS; look += 1) {
    looks.push(memoryOf(desktop));
    await pause(1000);
  }
  // The median, so that a short peak before a cleanup doesn't decide. Of 30 sorted values it is
  // the one at index 15.
  const middle = (values: number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!;
  // The first look decides which processes count. One that ends later counts as 0 from then on,
  // and one that starts later is left out.
  return new Map([...looks[0]!.keys()].map((name) => [name, middle(looks.map((look) => look.get(name) ?? 0))]));
}

/**
 * Leaves out processes of up to 40 MB and those not there at the settled look, which have nothing
 * to be compared with. From 200 MB, a process has to stay under 240.
 */
const grown = (held: Held, settled: Held): Row[] =>
  [...held]
    .filter(([name, size]) => size > SMALL_MB && settled.has(name))
    .map(([name, size]) => {
      const before = settled.get(name)!;
      return {
        what: `memory of ${name}`,
        measured: `${size.toFixed(0)} MB`,
        baseline: `${before.toFixed(0)} MB (after the first two minutes)`,
        target: 'at most a fifth more',
        reached: size < before * 1.2,
      };
    });
