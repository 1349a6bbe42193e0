/*
 * Measures the hosted service under load in two parts. The first fills a database, ends that
 * server and starts others on its folder, once for a single team and once for thousands of pages,
 * each time with a restart in the middle. The second runs only where a small disk can be had, and
 * compares the service before and during the work of one greedy account. In both parts child
 * processes hold the many pages, while this process times the updates of the last team on a page
 * of its own.
 */
import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { steady } from '../app/pages/shared/steady.ts';
import { connectPage, postJson, registerAccount, signInAdmin, WITH_ADMIN } from '../tests/support/accounts.ts';
import { startTestServer } from '../tests/support/startTestServer.ts';
import { longestWait } from './mailDesk.ts';
import { COMMAND } from './relay.ts';
import type { Row } from './report.ts';
import { fillDatabase, MAILS, TEAMS, teamOf } from './support/manyTeams.ts';
import { canHaveDisks, startOnSmallDisk } from './support/smallDisk.ts';
import type { Seen } from './support/stations.ts';

const PAGES = 5000;
const PLAYING = 300;
/** One alone would be busier with its pages than the service with all. */
const PROCESSES = 4;
const WORK_MS = 10_000;
const RESTART_MS = 35_000;
const SIEGE_MS = 60_000;

export const name = `The hosted service with ${TEAMS} teams and ${MAILS} mails while ${PAGES} pages are connected and ${PLAYING} teams play`;

/**
 * The order is an agreement with `measure`: each entry describes the number at the same place in
 * the array returned there, so both have to change together.
 */
const FIGURES: [what: string, most: number, unit: string][] = [
  ['the longest that a graphic of one more team takes', 250, ' ms'],
  ['the same while the inbox is read', 250, ' ms'],
  ['the same while the lists of accounts and teams are read', 250, ' ms'],
  ['all pages are back after a restart', 15, ' s'],
  ['every picture is right after a restart', 30, ' s'],
  ['graphics that blinked', 0, ''],
];

export async function run(): Promise<Row[]> {
  const filled = await startTestServer({ env: WITH_ADMIN });
  try {
    fillDatabase(filled);
    // This server has to be gone before the measurements start their own on the same folder, or
    // two would work on one database.
    await filled.kill();
    const alone = await measure(filled.folder, 1, 1);
    // Half as many teams as pages, as each has two: 2500 teams make the 5000 pages.
    const together = await measure(filled.folder, PAGES / 2, PLAYING);
    const figures = FIGURES.map(([what, most, unit], at) => ({
      what,
      measured: `${together[at]!.toFixed()}${unit}`,
      baseline: `${alone[at]!.toFixed()}${unit} (nobody else there)`,
      target: `at most ${most}${unit}`,
      reached: together[at]! <= most,
    }));
    if (canHaveDisks()) return [...figures, ...(await besiege())];
    console.log('This computer can have no small disk: what one account does to all others is not measured.');
    return figures;
  } finally {
    await filled.stop();
  }
}

interface Condition {
  /** Milliseconds that a graphic took at most, and a sign-in. */
  graphic: number;
  signIn: number;
  refused: number;
  /** Megabytes. */
  memory: number;
  room: number;
}

/** One more account does whatever takes longest, fills the disk and wants all films for itself, without a pause. */
async function besiege(): Promise<Row[]> {
  const filled = await startTestServer();
  fillDatabase(filled, 0);
  await filled.kill();
  const service = await startOnSmallDisk(filled);
  const stations = await seatStations(service.url, PAGES / 2, PLAYING);
  const { page, update } = await onAir(service.url);
  const emails = Array.from({ length: 20 }, (_, index) => `visitor${index}@example.com`);
  for (const email of emails) await registerAccount(service.url, email);
  const watch = async (milliseconds: number): Promise<Condition> => {
    // Signing in starts first and is itself the work that `longestWait` waits for, so graphics are
    // timed for just as long as people sign in.
    const signingIn = signInFor(milliseconds, service.url, emails);
    const graphic = await longestWait(page, update, signingIn);
    return { graphic, ...(await signingIn), memory: service.memory(), room: service.room() };
  };
  let greedy: ChildProcess | undefined;
  try {
    // The result is dropped: the first updates after the start don't belong in the baseline.
    await longestWait(page, update, setTimeout(WORK_MS));
    const quiet = await watch(WORK_MS);
    greedy = fork(join(import.meta.dirname, 'support/greedyAccount.ts'), [service.url]);
    await once(greedy, 'message');
    return siegeRows(await watch(SIEGE_MS), quiet);
  } finally {
    // Still undefined if the quiet span failed before the fork.
    greedy?.kill();
    for (const station of stations) station.kill();
    page.close();
    await service.stop();
  }
}

/**
 * `of` picks the same field from both conditions, so a row can't compare different figures.
 */
function siegeRows(besieged: Condition, quiet: Condition): Row[] {
  const row = (what: string, of: keyof Condition, unit: string, target: string, reached: boolean): Row => ({
    what: `${what} while one account wants all for itself`,
    measured: `${besieged[of].toFixed()}${unit}`,
    baseline: `${quiet[of].toFixed()}${unit} (while it doesn't)`,
    target,
    reached,
  });
  const { graphic, signIn, refused, memory, room } = besieged;
  return [
    row('the longest that a graphic takes', 'graphic', ' ms', 'at most 250 ms', graphic <= 250),
    row('the longest that a sign-in takes', 'signIn', ' ms', 'at most 1000 ms', signIn <= 1000),
    row('people who could not sign in', 'refused', '', '0', refused === 0),
    row('the most memory of the service', 'memory', ' MB', 'at most 1500 MB', memory <= 1500),
    row('room on its disk', 'room', ' MB', 'at least 100 MB', room >= 100),
  ];
}

/** People sign in, one after the other. */
async function signInFor(milliseconds: number, url: string, emails: string[]) {
  let [signIn, refused] = [0, 0];
  const end = steady() + milliseconds;
  // The time is checked only before a sign-in, so the last one may end after the span, and its
  // full duration still counts.
  for (let turn = 0; steady() < end; turn += 1) {
    const start = steady();
    // Person and address change together: turn 23 of 20 visitors gives index 3 for both, so each
    // visitor keeps one address.
    const email = emails[turn % emails.length];
    // As the proxy in front of the service says it: people don't live together.
    const from = { 'X-Forwarded-For': `203.0.113.${turn % emails.length}` };
    const answer = await postJson(`${url}/api/auth/login`, { email, password: 'correct horse' }, from);
    await answer.arrayBuffer();
    signIn = Math.max(signIn, steady() - start);
    // A refused sign-in counts here and, with its duration, in `signIn` as well.
    if (!answer.ok) refused += 1;
    await setTimeout(100);
  }
  return { signIn, refused };
}

/** A graphic of the last team, and a page that shows it. */
async function onAir(url: string) {
  const { renderToken, broadcastToken } = teamOf(TEAMS - 1);
  const headers = { 'X-Render-Token': renderToken };
  // Sent with `broadcast: true` because the page below joins with the broadcast token. If the
  // update didn't reach that page, `longestWait` would never return.
  const update = () => postJson(`${url}/api/update`, { ...COMMAND, broadcast: true }, headers);
  return { page: await connectPage(url, { renderToken: broadcastToken }), update };
}

/** Each team has a page for each of its two outputs. */
async function measure(folder: string, teams: number, playing: number): Promise<number[]> {
  const { url, kill } = await startTestServer({ folder });
  const admin = await signInAdmin(url);
  const stations = await seatStations(url, teams, playing);
  const { page, update } = await onAir(url);
  // A function, since a read begins as soon as it is called and shall begin together with its own
  // wait.
  const read = (list: string) => readFor(WORK_MS, `${url}/api/admin/${list}`, admin);
  try {
    await longestWait(page, update, setTimeout(WORK_MS));
    // The entries are awaited one after the other, so the three waits don't overlap. Only the last
    // has two reads at once.
    const waits = [
      await longestWait(page, update, setTimeout(WORK_MS)),
      await longestWait(page, update, read('mail/inbox')),
      await longestWait(page, update, Promise.all([read('users'), read('teams')])),
    ];
    // The clock starts before the kill, so the time without any server is part of what the pages
    // have to make up for.
    const restartedAt = steady();
    await kill();
    // The pages know only the old address, so the new server has to take the same port.
    const next = await startTestServer({ folder, env: { PORT: new URL(url).port } });
    // Waits for what is left of the 35 s since the kill: if the new start took 4 s, 31 s remain.
    await setTimeout(restartedAt + RESTART_MS - steady());
    const seen = await Promise.all(stations.map(whatIsSeen));
    // Only after all stations have answered, or their pages would be seen losing the service a
    // second time.
    await next.kill();
    // Putting `restartedAt` among the moments keeps the result from falling below 0: a page that
    // was never away after the restart gives 0, one away until 6000 ms later gives 6.
    const after = (moments: number[]) => (Math.max(restartedAt, ...moments) - restartedAt) / 1000;
    const blinks = seen.reduce((sum, { blinks }) => sum + blinks, 0);
    return [...waits, after(seen.map((s) => s.awayUntil)), after(seen.map((s) => s.wrongUntil)), blinks];
  } finally {
    for (const station of stations) station.kill();
    page.close();
  }
}

async function seatStations(url: string, teams: number, playing: number): Promise<ChildProcess[]> {
  // A single team gets a single process. Otherwise 2500 teams with 300 playing make 625 and 75 for
  // each of four, and the third starts at team 1250. Nothing is rounded, so both numbers have to
  // be divisible by the number of processes.
  const processes = Math.min(PROCESSES, teams);
  const stations = Array.from({ length: processes }, (_, index) => {
    const [count, ofThem] = [teams, playing].map((all) => all / processes) as [number, number];
    return fork(join(import.meta.dirname, 'support/stations.ts'), [url, ...[index * count, count, ofThem].map(String)]);
  });
  // The first message of each station is used up here, so that the next one can be taken as the
  // answer to `look`.
  await Promise.all(stations.map((station) => once(station, 'message')));
  return stations;
}

async function whatIsSeen(station: ChildProcess): Promise<Seen> {
  station.send('look');
  // Listening after sending is early enough: the answer can only arrive in a later turn of the
  // event loop.
  return (await once(station, 'message'))[0];
}

/** An administrator opens a list, and leaves it if it takes longer. */
async function readFor(milliseconds: number, url: string, headers: Record<string, string>): Promise<void> {
  const signal = AbortSignal.timeout(milliseconds);
  const answer = await fetch(url, { headers, signal });
  if (!answer.ok) throw new Error(`${url}: ${answer.status}`);
  // The same signal covers the request and its body. Running out of time while the body is read is
  // the planned end, so only other errors are passed on. Running out before the headers arrive
  // rejects in `fetch` above.
  await answer.body!.pipeTo(new WritableStream(), { signal }).catch((error) => {
    if (!signal.aborted) throw error;
  });
}
