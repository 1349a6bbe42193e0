/*
 * Measures a large media catalog in two ways: how fast its pages, searches and folders answer, and
 * how the outputs fare while one more source is taken over. Five sources are filled first, and the
 * questions are timed against them in quiet. Then the outputs are measured twice, without and with
 * a second process that delivers files. The order matters: timing the lists later would mix in the
 * load of that delivery.
 */
import { fork } from 'node:child_process';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import type { MediaCatalogAnswer } from '../app/shared/mediaCatalog.ts';
import { postJson, registerAccount } from '../tests/support/accounts.ts';
import { percentile, type Row } from './report.ts';
import { filesOf } from './support/catalogKeeper.ts';
import { siegeRows, startBesieged } from './support/siege.ts';

const SOURCES = 5;
const FILES = 20_000;
const TURNS = 20;
const TARGET_MS = 500;

/**
 * With these numbers, 20000 files join a catalog of 100000.
 */
export const name = `Two outputs at 50 pictures a second while ${FILES} files are taken over into a catalog of ${SOURCES * FILES}; its pages and searches`;

export async function run(): Promise<Row[]> {
  const desktop = await startBesieged();
  const { headers } = await registerAccount(desktop.url, 'operator@example.com');
  const catalog = `${desktop.url}/api/media-server/catalog`;
  // Registers a source and gives its id. The number goes into the name and the loopback address,
  // so no two sources share either.
  const addSource = async (number: number) => {
    const source = { name: `Desk ${number}`, url: `http://127.0.0.${number}:1`, sourceType: 'media_server' };
    const answer = await postJson(`${desktop.url}/api/tricaster-connections`, source, headers);
    return ((await answer.json()) as { connection: { id: number } }).connection.id;
  };
  for (let number = 1; number <= SOURCES; number += 1) {
    const snapshot = { connectionId: await addSource(number), items: filesOf(0), completeScan: true };
    const answer = await postJson(`${catalog}/connection-sync`, snapshot, headers);
    // Stops the run, because times from a catalog that is only partly filled would look too good.
    if (!answer.ok) throw new Error(`The files were not taken over: ${await answer.text()}`);
  }
  const lists = await timeLists(catalog, headers, join(desktop.home, '.torva/database.sqlite'));

  // A sixth source, registered before the quiet measurement so that both measurements start from
  // the same set.
  const another = await addSource(SOURCES + 1);
  const quiet = await desktop.measure();
  let taken = 0;
  const keeper = join(import.meta.dirname, 'support/catalogKeeper.ts');
  const busy = await desktop.measure(() =>
    fork(keeper, [desktop.url, String(another), headers.Cookie]).on('message', (files) => {
      // Each message counts the files of one delivery; the sum decides whether enough were taken
      // over.
      taken += Number(files);
    }),
  );
  await desktop.stop();
  const synced: Row = {
    what: 'files taken over meanwhile',
    measured: String(taken),
    baseline: '0 (nobody there)',
    target: `${FILES} or more`,
    reached: taken >= FILES,
  };
  return [...lists, synced, ...siegeRows(busy, quiet)];
}

/** Each question is new to the catalog; the baseline is the plainest question to the same database. */
async function timeLists(catalog: string, headers: Record<string, string>, database: string): Promise<Row[]> {
  // Opened for reading only, beside the running server that uses the same file.
  const db = new Database(database, { readonly: true });
  // With a wildcard in front no ordinary index can help, so SQLite looks at every row.
  const plain = db.prepare("SELECT count(*) FROM media_catalog_shared_items WHERE name LIKE '%' || ? || '%'");
  const baseline = await timed(async (turn) => plain.get(turn));
  db.close();
  // The time covers reading and parsing the answer too. An empty result throws, since finding
  // nothing quickly proves nothing.
  const ask = async (query: object) => {
    const answer = await fetch(`${catalog}?${new URLSearchParams(Object.entries(query))}`, { headers });
    const { total } = (await answer.json()) as MediaCatalogAnswer;
    if (!total) throw new Error(`Nothing was found with ${JSON.stringify(query)}`);
  };
  // The turn changes each question: the offsets run 0, 60, 120 up to 1140, and the twenty turns
  // name twenty different folders.
  const roads: [string, (turn: number) => object][] = [
    ['a page', (turn) => ({ offset: turn * 60 })],
    ['a search', (turn) => ({ q: `österreich ${turn}` })],
    ['a folder', (turn) => ({ folder: `Season ${turn % 20}`, sort: 'name-asc' })],
  ];
  const rows: Row[] = [];
  for (const [what, query] of roads) {
    const measured = await timed((turn) => ask(query(turn)));
    rows.push({
      what: `${what} (95 %)`,
      measured: `${measured.toFixed(0)} ms`,
      baseline: `${baseline.toFixed(0)} ms (LIKE in plain SQLite)`,
      target: `under ${TARGET_MS} ms`,
      reached: measured < TARGET_MS,
    });
  }
  return rows;
}

/**
 * Asks one question after the other, so that they don't slow each other down, and gives the 95th
 * percentile in milliseconds: a single outlier weighs less than it would in a maximum.
 */
async function timed(ask: (turn: number) => Promise<unknown>): Promise<number> {
  const times: number[] = [];
  for (let turn = 0; turn < TURNS; turn += 1) {
    const begun = performance.now();
    await ask(turn);
    times.push(performance.now() - begun);
  }
  return percentile(times, 0.95);
}
