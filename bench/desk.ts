/*
 * Measures the same desktop twice, first with nobody there and then while a child process works on
 * it. The child gets the server's address, the id of a folder connection and the session cookie,
 * and each of its messages names the counter to raise. The counters become the first row, and the
 * rows after it compare the two measurements.
 */
import { fork } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { postJson, registerAccount } from '../tests/support/accounts.ts';
import type { Row } from './report.ts';
import type { Done } from './support/busyDesk.ts';
import { siegeRows, startBesieged } from './support/siege.ts';

export const name =
  'Two outputs at 50 pictures a second while large files are uploaded, and a rundown of 1,000 rows is changed and saved';

export async function run(): Promise<Row[]> {
  const desktop = await startBesieged();
  const { headers } = await registerAccount(desktop.url, 'operator@example.com');
  const folder = join(desktop.home, 'Clips');
  mkdirSync(folder);
  const source = { name: 'Clips', url: folder, sourceType: 'local_folder' };
  const added = await postJson(`${desktop.url}/api/tricaster-connections`, source, headers);
  const { connection } = (await added.json()) as { connection: { id: number } };
  const quiet = await desktop.measure();
  const done: Record<Done, number> = { uploaded: 0, changed: 0, opened: 0 };
  const desk = join(import.meta.dirname, 'support/busyDesk.ts');
  const busy = await desktop.measure(() =>
    fork(desk, [desktop.url, String(connection.id), headers.Cookie]).on('message', (what: Done) => {
      done[what] += 1;
    }),
  );
  await desktop.stop();
  // Shows that there was a load at all. One counter left at 0 fails the row: 3 uploads, 40 changes
  // and 0 rundowns opened don't count as reached.
  const worked: Row = {
    what: 'done meanwhile',
    measured: `${done.uploaded} files of 200 MB, ${done.changed} changes, ${done.opened} rundowns opened`,
    baseline: '0 (nobody there)',
    target: 'some of each',
    reached: Object.values(done).every(Boolean),
  };
  return [worked, ...siegeRows(busy, quiet)];
}
