/*
 * Films a graphic while two outputs play, and reports how long the film took and how many pictures
 * a second the outputs still got. The outputs are watched during the export and again after it,
 * with the same graphics on air, which gives the baseline. Single screenshots are timed last and
 * multiplied by the film's picture count, as the baseline for the export time.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { settingsOf } from '../app/src/services/export/exportSettings.ts';
import { FilmedGraphic } from '../app/src/services/export/FilmedGraphic.ts';
import { RecorderService } from '../app/src/services/export/RecorderService.ts';
import { samples } from '../tests/graphics/samples.ts';
import type { Row } from './report.ts';
import { openWatchedDesktop } from './support/watchedDesktop.ts';

export const name = 'A film of ten seconds of a lower third, while two outputs are on air';

const FPS = 25;
const WARM_UP_MS = 5000;
const SCREENSHOTS = 10;
const { page: template, data: fields } = samples.RU3!;
const film = { account: 1, template, fields, duration: 10_000, fps: FPS };

export async function run(): Promise<Row[]> {
  const exportsFolder = mkdtempSync(join(tmpdir(), 'torva-films-'));
  const { url, play, watch, close } = await openWatchedDesktop();
  const port = Number(new URL(url).port);
  await play(['RU3', 'Ticker']);
  await pause(WARM_UP_MS);

  let pictures = 0;
  const onProgress = ({ frame }: { frame: number }) => {
    // The last number reported is kept as the film's length in pictures, which also scales the
    // screenshot baseline.
    pictures = frame;
  };
  const recorder = new RecorderService({ paths: { exports: exportsFolder } }, () => port);
  const begun = performance.now();
  const during = await watch(() => recorder.record({ ...film, onProgress }));
  const taken = (performance.now() - begun) / 1000;
  const alone = await watch(() => pause(WARM_UP_MS));
  const shot = await measureScreenshot({ ...film, port, exportsFolder });
  await close();
  rmSync(exportsFolder, { recursive: true });

  // Two percent are allowed for below: 25 × 0.98 makes 24.5 pictures a second the least that
  // passes.
  const [slowest, before] = [rateOf(during), rateOf(alone)];
  return [
    {
      what: `film of ${pictures} pictures`,
      measured: `${taken.toFixed(1)} s`,
      baseline: `${(shot * pictures).toFixed(0)} s (a screenshot for every picture, not yet encoded; reckoned from ${SCREENSHOTS})`,
      target: 'under 45 s',
      reached: taken < 45,
    },
    {
      what: 'new pictures a second on both outputs meanwhile',
      measured: slowest.toFixed(1),
      baseline: `${before.toFixed(1)} (no export)`,
      target: `${FPS}`,
      reached: slowest >= FPS * 0.98,
    },
  ];
}

/** Of the slower output. */
function rateOf(gaps: number[][]): number {
  // Gaps are milliseconds between pictures, so 50 gaps of 40 ms add up to 2000 ms and give 25 a
  // second. One long gap lowers the rate through the sum.
  return Math.min(...gaps.map((times) => (times.length * 1000) / times.reduce((sum, time) => sum + time, 0)));
}

/** Seconds for one of the same graphic, as it stands. */
async function measureScreenshot(order: Parameters<typeof settingsOf>[0]): Promise<number> {
  const settings = settingsOf(order);
  const graphic = await FilmedGraphic.open(settings, { by: 'screenshots', scale: settings.scale, switches: [] });
  await graphic.load();
  await graphic.play();
  // This first picture is taken before the clock starts, so whatever only the first one costs is
  // not counted.
  await graphic.takePicture();
  const begun = performance.now();
  for (let i = 0; i < SCREENSHOTS; i++) await graphic.takePicture();
  const taken = performance.now() - begun;
  await graphic.page.close();
  // Ten screenshots in 2000 ms give 0.2 s for each, and a film of 250 pictures would then take 50
  // s.
  return taken / SCREENSHOTS / 1000;
}
