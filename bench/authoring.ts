/*
 * Measures how the outputs fare while another process keeps saving a design. The same measurement
 * runs twice, first undisturbed and then with the saver at work, so the rows can compare the two.
 */
import { fork } from 'node:child_process';
import { join } from 'node:path';
import { registerAccount } from '../tests/support/accounts.ts';
import type { Row } from './report.ts';
import { siegeRows, startBesieged } from './support/siege.ts';

export const name = 'Two outputs at 50 pictures a second while a graphic with ten photos is saved, over and over';

export async function run(): Promise<Row[]> {
  const desktop = await startBesieged();
  const { headers } = await registerAccount(desktop.url, 'operator@example.com');
  const quiet = await desktop.measure();
  const saved: number[] = [];
  const saver = join(import.meta.dirname, 'support/designSaver.ts');
  // The saver is a process of its own, so its work doesn't weigh on this one's timing. Each
  // message is the duration of one save.
  const busy = await desktop.measure(() =>
    fork(saver, [desktop.url, headers.Cookie]).on('message', (ms: number) => saved.push(ms)),
  );
  await desktop.stop();
  // The zero keeps an empty list from giving minus infinity; the row still fails then, because it
  // also wants at least one save.
  const slowest = Math.max(0, ...saved);
  const saves: Row = {
    what: 'saves meanwhile',
    measured: `${saved.length}, the slowest in ${slowest.toFixed(0)} ms`,
    baseline: '0 (nobody there)',
    target: 'each within 2 s',
    reached: saved.length > 0 && slowest < 2000,
  };
  return [saves, ...siegeRows(busy, quiet)];
}
