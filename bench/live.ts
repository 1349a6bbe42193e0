/*
 * Measures a desktop at rest and again while a camera process runs and a further module works with
 * the render token and the music folder's connection. That module's own numbers come back in
 * `busy.besides` and give the rows on pictures and music, while the rest compares the two
 * measurements.
 */
import { execFileSync, fork } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { postJson, registerAccount } from '../tests/support/accounts.ts';
import type { Row } from './report.ts';
import { siegeRows, startBesieged } from './support/siege.ts';

const FPS = 25;

export const name =
  'Two outputs at 50 pictures a second while the controller watches a camera and music crossfades on both';

export async function run(): Promise<Row[]> {
  const support = join(import.meta.dirname, 'support');
  const desktop = await startBesieged();
  const { headers, render_token: renderToken } = await registerAccount(desktop.url, 'operator@example.com');
  const url = makeTracks(join(desktop.home, 'Music'));
  const added = await postJson(
    `${desktop.url}/api/tricaster-connections`,
    { name: 'Music', url, sourceType: 'local_folder' },
    headers,
  );
  const { connection } = (await added.json()) as { connection: { id: number } };
  const quiet = await desktop.measure();
  // The child's environment is replaced as a whole by `env`, so that of this process has to be
  // spread into it.
  const camera = () =>
    fork(join(support, 'camera.ts'), { env: { ...process.env, TORVA_NDI_LOOPBACK_DIR: desktop.home } });
  const besides = { module: join(support, 'liveAndMusic.ts'), renderToken, connectionId: connection.id };
  const busy = await desktop.measure(camera, besides);
  await desktop.stop();
  // A missing number becomes 0. A rate or track count of 0 fails its row, which is why `heard`
  // asks for tracks as well: 0 gaps alone would pass without any music.
  const { rate = 0, gap = 0, tracks = 0, gaps = 0 } = busy.besides;
  // Reached above 24.5 pictures a second and below 60 ms, one and a half times the camera's 40 ms.
  const watched: Row = {
    what: 'pictures of the camera',
    measured: `${rate.toFixed(1)} a second, 95 % within ${gap.toFixed(0)} ms of the one before`,
    baseline: `${FPS} a second, ${1000 / FPS} ms (the camera)`,
    target: 'all, evenly',
    reached: rate > FPS * 0.98 && gap < (1000 / FPS) * 1.5,
  };
  const heard: Row = {
    what: 'gaps in the music',
    measured: `${gaps} in ${tracks} tracks`,
    baseline: '0 (the files)',
    target: '0',
    reached: tracks > 0 && gaps === 0,
  };
  return [watched, heard, ...siegeRows(busy, quiet)];
}

function makeTracks(folder: string): string {
  mkdirSync(folder);
  // The index names the file: `0.m4a` holds 220 Hz and `1.m4a` 330 Hz. A steady tone has no
  // silence of its own that could be taken for a gap.
  for (const [track, frequency] of [220, 330].entries()) {
    const tone = ['-f', 'lavfi', '-i', `sine=frequency=${frequency}:sample_rate=48000:duration=60`];
    execFileSync('ffmpeg', ['-loglevel', 'error', ...tone, '-c:a', 'aac', join(folder, `${track}.m4a`)]);
  }
  return folder;
}
