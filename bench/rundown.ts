/*
 * Times how long a change made by one controller takes to show up as an event at another, on a
 * rundown of 1000 rows. A separate process makes the changes, and this one holds the listening
 * page and the clock. A plain hub is loaded with the same rows and measured first, and its figure
 * is the baseline for both kinds of change. Whatever happens, the helpers and the server are
 * ended.
 */
import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { connectPage, postJson, registerAccount } from '../tests/support/accounts.ts';
import { startTestServer } from '../tests/support/startTestServer.ts';
import { percentile, type Row } from './report.ts';

const ROWS = 1000;
const CHANGES = 200;
const TARGET_MS = 20;

export const name = `Rundown of ${ROWS} rows: from a change to its event at another controller (95th percentile)`;

export async function run(): Promise<Row[]> {
  const server = await startTestServer();
  const hub = fork(join(import.meta.dirname, 'support/plainHub.ts'));
  const other = fork(join(import.meta.dirname, 'support/otherController.ts'));
  const plainUrl = `http://127.0.0.1:${(await once(hub, 'message'))[0]}`;
  try {
    const { headers, token } = await registerAccount(server.url, 'operator@example.com');
    const change = (path: string, body: object) => postJson(`${server.url}/api/playlist/${path}`, body, headers);
    const playlist = Array.from({ length: ROWS }, (_, index) => lowerThird(index));
    // As on every desk: the rundown has a name, and its file follows each change.
    await postJson(
      `${server.url}/api/playlist/import`,
      { playlist },
      { ...headers, 'X-Torva-Rundown-Filename': 'Show' },
    );
    // Puts row 500 into the bucket that the first road renames; it has to exist before that road
    // runs.
    await change('couple', { itemIds: [ROWS / 2], bucketId: 'one' });
    // The hub receives the server's own text of the rundown, so both send the same amount of data
    // and differ in the work around it.
    const rows = await (await fetch(`${server.url}/api/playlist`, { headers })).text();
    await fetch(plainUrl, { method: 'PUT', body: rows });

    const baseline = await timed(other, plainUrl, {}, () => [plainUrl, {}]);
    // The request travels to the other process as a message, so it is built from plain strings and
    // objects, with its body already turned into text.
    const request = (path: string, body: object): OtherRequest => {
      const sent = { 'Content-Type': 'application/json', ...headers };
      return [`${server.url}/api/playlist/${path}`, { method: 'POST', headers: sent, body: JSON.stringify(body) }];
    };
    // The order matters: renaming leaves the number of rows alone, while the second road asks for
    // 200 additions and would make the rundown longer for whatever came after it.
    const roads: [string, (turn: number) => OtherRequest][] = [
      ['change one row', (turn) => request('bucket/meta', { bucketId: 'one', name: `Take ${turn}` })],
      ['add a row before all others', () => request('add', { insertAt: { targetId: 1, position: 'before' } })],
    ];
    const report: Row[] = [];
    for (const [what, road] of roads) {
      const measured = await timed(other, server.url, { token }, road);
      const baselineText = `${baseline.toFixed(1)} ms (plain event library, same rows)`;
      const target = `under ${TARGET_MS} ms`;
      const reached = measured < TARGET_MS;
      report.push({ what, measured: `${measured.toFixed(1)} ms`, baseline: baselineText, target, reached });
    }
    return report;
  } finally {
    hub.kill();
    other.kill();
    await server.stop();
  }
}

/**
 * The two arguments of fetch, as the other process gets them.
 */
type OtherRequest = [url: string, init: RequestInit];

async function timed(
  other: ChildProcess,
  url: string,
  auth: object,
  change: (turn: number) => OtherRequest,
): Promise<number> {
  const page = await connectPage(url, { ...auth });
  const times: number[] = [];
  for (let turn = 0; turn < CHANGES; turn += 1) {
    // Both listeners are set before the change goes out, as either the event or the other
    // controller's message may come first.
    const arrived = new Promise((done) => page.once('playlist:update', done));
    const answered = once(other, 'message');
    const start = performance.now();
    other.send(change(turn));
    await arrived;
    times.push(performance.now() - start);
    // Without this wait, a late message could be taken for the next turn's, and two changes could
    // overlap.
    await answered;
  }
  page.close();
  // Of 200 times this is the one at index 190, so the ten slowest may lie at or above it.
  return percentile(times, 0.95);
}

function lowerThird(index: number): object {
  const fields = { f0: `Guest number ${index}`, f1: 'Professor of history, Uppsala', suggestedText: 'Interview' };
  // Ids start at 1, which is the row that the additions use as their target.
  return { id: index + 1, template: 'RU3/wrapper.html', duration: 5, placement: '96,54,bottom-left', ...fields };
}
