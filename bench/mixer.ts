/*
 * Measures the desktop alone first, then again with a module's work beside the engine, and puts a
 * row about the sound ahead of the shared siege rows. Missing counts become zero, and zero packets
 * fail the target, since no gaps in nothing heard would prove nothing.
 */
import { join } from 'node:path';
import type { Row } from './report.ts';
import { siegeRows, startBesieged } from './support/siege.ts';

export const name = 'Two outputs at 50 pictures a second, set in the mixer, with four microphones open';

export async function run(): Promise<Row[]> {
  const desktop = await startBesieged();
  const quiet = await desktop.measure();
  const module = join(import.meta.dirname, 'support/openMicrophones.ts');
  const busy = await desktop.measure(undefined, { module, renderToken: 'bench', connectionId: 0 });
  await desktop.stop();
  const { packets = 0, gaps = 0 } = busy.besides;
  const heard: Row = {
    what: 'gaps in the microphones',
    measured: `${gaps} in ${packets} packets`,
    baseline: '0 (nothing is missing in what was said)',
    target: '0',
    reached: packets > 0 && gaps === 0,
  };
  return [heard, ...siegeRows(busy, quiet)];
}
