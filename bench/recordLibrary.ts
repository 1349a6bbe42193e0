/*
 * Puts 10,000 assets into a test library, connects it to the desktop's server and takes the time
 * of one full listing with nothing on air. Then the siege figures are taken twice, first quiet and
 * then with a forked process that lists the same source. The result is one row for the listing
 * time and the shared siege rows.
 */
import { execFileSync, fork } from 'node:child_process';
import { join } from 'node:path';
import { postJson, registerAccount } from '../tests/support/accounts.ts';
import { startRecordLibrary } from '../tests/support/devices/recordLibrary.ts';
import type { Row } from './report.ts';
import type { Browsed } from './support/mediaBrowser.ts';
import { siegeRows, startBesieged } from './support/siege.ts';

const ASSETS = 10_000;
const TARGET_S = 10;

export const name = `Two outputs at 50 pictures a second while a record library of ${ASSETS} assets is listed`;

export async function run(): Promise<Row[]> {
  const [desktop, library] = await Promise.all([startBesieged(), startRecordLibrary()]);
  const file = join(desktop.home, 'clip.mp4');
  // One generated clip of ten seconds stands behind all assets, so the number of entries grows
  // without more files on the disk.
  execFileSync('ffmpeg', ['-loglevel', 'error', '-f', 'lavfi', '-i', 'testsrc2=size=640x360:duration=10', file]);
  for (let asset = 0; asset < ASSETS; asset += 1) {
    library.records.addAsset({ path: file, title: `Clip ${asset}`, duration: 10 });
  }
  const { headers } = await registerAccount(desktop.url, 'operator@example.com');
  const sources = `${desktop.url}/api/tricaster-connections`;
  const [{ url, fingerprint }] = library.addresses;
  const auth = `${library.username}:${library.password}`;
  const entry = { name: 'Archive', url, sourceType: 'record_library', auth, certificateFingerprint: fingerprint };
  const { connection } = (await (await postJson(sources, entry, headers)).json()) as { connection: { id: number } };

  // Comes before both siege measurements, so the baseline has no competition from the outputs they
  // measure.
  const alone = await secondsToList(`${sources}/${connection.id}`, headers);
  const quiet = await desktop.measure();
  const browser = join(import.meta.dirname, 'support/mediaBrowser.ts');
  // If the listing never ends, this stays infinite and the row fails instead of passing by
  // default.
  let listed = Number.POSITIVE_INFINITY;
  const busy = await desktop.measure(() => {
    const begun = performance.now();
    return fork(browser, [sources, String(connection.id), headers.Cookie]).on('message', ({ step }: Browsed) => {
      // Every report is timed from the same start, so the smallest value is the first listing;
      // later ones change nothing.
      if (step === 'listed') listed = Math.min(listed, (performance.now() - begun) / 1000);
    });
  });
  await desktop.stop();
  library.close();
  const listing: Row = {
    what: `${ASSETS} assets listed`,
    measured: `${listed.toFixed(1)} s`,
    baseline: `${alone.toFixed(1)} s (nothing on air)`,
    target: `under ${TARGET_S} s`,
    reached: listed < TARGET_S,
  };
  return [listing, ...siegeRows(busy, quiet)];
}

async function secondsToList(source: string, headers: Record<string, string>): Promise<number> {
  const begun = performance.now();
  const answer = await fetch(`${source}/media?force=1`, { headers });
  if (!answer.ok) throw new Error(`The library was not listed: ${await answer.text()}`);
  // The headers can arrive long before the list does, so the clock runs until the whole body is
  // read.
  await answer.arrayBuffer();
  return (performance.now() - begun) / 1000;
}
