import { fork } from 'node:child_process';
import { join } from 'node:path';
import type { Row } from './report.ts';
import { siegeRows, startBesieged } from './support/siege.ts';

const FPS = 25;

export const name = 'Two outputs at 50 pictures a second while the controller watches a camera';

export async function run(): Promise<Row[]> {
  const support = join(import.meta.dirname, 'support');
  const desktop = await startBesieged();
  const quiet = await desktop.measure();
  const camera = () =>
    fork(join(support, 'camera.ts'), { env: { ...process.env, TORVA_NDI_LOOPBACK_DIR: desktop.home } });
  const busy = await desktop.measure(camera, join(support, 'watching.ts'));
  await desktop.stop();
  const { rate = 0, gap = 0 } = busy.besides;
  const watched: Row = {
    what: 'pictures of the camera',
    measured: `${rate.toFixed(1)} a second, 95 % within ${gap.toFixed(0)} ms of the one before`,
    baseline: `${FPS} a second, ${1000 / FPS} ms (the camera)`,
    target: 'all, evenly',
    reached: rate > FPS * 0.98 && gap < (1000 / FPS) * 1.5,
  };
  return [watched, ...siegeRows(busy, quiet)];
}
