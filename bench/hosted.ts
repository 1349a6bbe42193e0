import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { steady } from '../app/pages/shared/steady.ts';
import { connectPage, postJson, signInAdmin, WITH_ADMIN } from '../tests/support/accounts.ts';
import { startTestServer } from '../tests/support/startTestServer.ts';
import { longestWait } from './mailDesk.ts';
import { COMMAND } from './relay.ts';
import type { Row } from './report.ts';
import { fillDatabase, MAILS, TEAMS, teamOf } from './support/manyTeams.ts';
import type { Seen } from './support/stations.ts';

const PAGES = 5000;
const PLAYING = 300;
/** One alone would be busier with its pages than the service with all. */
const PROCESSES = 4;
const WORK_MS = 10_000;
const RESTART_MS = 35_000;

export const name = `The hosted service with ${TEAMS} teams and ${MAILS} mails while ${PAGES} pages are connected and ${PLAYING} teams play`;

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
    await filled.kill();
    const alone = await measure(filled.folder, 1, 1);
    const together = await measure(filled.folder, PAGES / 2, PLAYING);
    return FIGURES.map(([what, most, unit], at) => ({
      what,
      measured: `${together[at]!.toFixed()}${unit}`,
      baseline: `${alone[at]!.toFixed()}${unit} (nobody else there)`,
      target: `at most ${most}${unit}`,
      reached: together[at]! <= most,
    }));
  } finally {
    await filled.stop();
  }
}

/** Each team has a page for each of its two outputs. */
async function measure(folder: string, teams: number, playing: number): Promise<number[]> {
  const { url, kill } = await startTestServer({ folder });
  const admin = await signInAdmin(url);
  const stations = await seatStations(url, teams, playing);
  const { renderToken, broadcastToken } = teamOf(TEAMS - 1);
  const page = await connectPage(url, { renderToken: broadcastToken });
  const update = () =>
    postJson(`${url}/api/update`, { ...COMMAND, broadcast: true }, { 'X-Render-Token': renderToken });
  const read = (list: string) => readFor(WORK_MS, `${url}/api/admin/${list}`, admin);
  try {
    await longestWait(page, update, setTimeout(WORK_MS));
    const waits = [
      await longestWait(page, update, setTimeout(WORK_MS)),
      await longestWait(page, update, read('mail/inbox')),
      await longestWait(page, update, Promise.all([read('users'), read('teams')])),
    ];
    const restartedAt = steady();
    await kill();
    const next = await startTestServer({ folder, env: { PORT: new URL(url).port } });
    await setTimeout(restartedAt + RESTART_MS - steady());
    const seen = await Promise.all(stations.map(whatIsSeen));
    await next.kill();
    const after = (moments: number[]) => (Math.max(restartedAt, ...moments) - restartedAt) / 1000;
    const blinks = seen.reduce((sum, { blinks }) => sum + blinks, 0);
    return [...waits, after(seen.map((s) => s.awayUntil)), after(seen.map((s) => s.wrongUntil)), blinks];
  } finally {
    for (const station of stations) station.kill();
    page.close();
  }
}

async function seatStations(url: string, teams: number, playing: number): Promise<ChildProcess[]> {
  const processes = Math.min(PROCESSES, teams);
  const stations = Array.from({ length: processes }, (_, index) => {
    const [count, ofThem] = [teams, playing].map((all) => all / processes) as [number, number];
    return fork(join(import.meta.dirname, 'support/stations.ts'), [url, ...[index * count, count, ofThem].map(String)]);
  });
  await Promise.all(stations.map((station) => once(station, 'message')));
  return stations;
}

async function whatIsSeen(station: ChildProcess): Promise<Seen> {
  station.send('look');
  return (await once(station, 'message'))[0];
}

/** An administrator opens a list, and leaves it if it takes longer. */
async function readFor(milliseconds: number, url: string, headers: Record<string, string>): Promise<void> {
  const signal = AbortSignal.timeout(milliseconds);
  const answer = await fetch(url, { headers, signal });
  if (!answer.ok) throw new Error(`${url}: ${answer.status}`);
  await answer.body!.pipeTo(new WritableStream(), { signal }).catch((error) => {
    if (!signal.aborted) throw error;
  });
}
