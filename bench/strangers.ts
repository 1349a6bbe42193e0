/*
 * Takes the siege figures of the desktop twice, first alone and then with a forked process that is
 * given the server's address. The quiet run comes first, so nothing the other process leaves
 * behind can colour the baseline.
 */
import { fork } from 'node:child_process';
import { join } from 'node:path';
import type { Row } from './report.ts';
import { siegeRows, startBesieged } from './support/siege.ts';

export const name =
  'Two outputs at 50 pictures a second while a stranger tries every door of the server, without a pause';

export async function run(): Promise<Row[]> {
  const desktop = await startBesieged();
  const quiet = await desktop.measure();
  const siege = await desktop.measure(() => fork(join(import.meta.dirname, 'support/stranger.ts'), [desktop.url]));
  await desktop.stop();
  return siegeRows(siege, quiet);
}
