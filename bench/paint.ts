/*
 * Measures what a receiver sees of the two outputs and what they cost the desktop's main loop,
 * once with nothing on air and once with the graphics playing. The empty run serves as the
 * baseline for the loop rows, while the picture rows are held against an even clock. If the caller
 * names graphics, all of this is skipped and their painting is measured instead.
 */
import { setTimeout as pause } from 'node:timers/promises';
import type { WholeDesktop } from '../tests/support/wholeDesktop.ts';
import { percentile, type Row } from './report.ts';
import { measureGraphics } from './support/onAir.ts';
import { openWatchedDesktop, type WatchedDesktop } from './support/watchedDesktop.ts';

export const name = 'Two outputs of 1920x1080, painted with their transparency';

const FPS = 25;
const SECONDS = 8;
const WARM_UP_MS = 5000;
const GRAPHICS = ['RU3', 'Ticker'];

/** The whole desktop with a running ticker, or the painting of the graphics that are named. */
export async function run(graphics: string[]): Promise<Row[]> {
  return graphics.length > 0 ? measureGraphics(graphics) : measureDesktop();
}

interface Watched {
  /** Times between one new picture and the next, for each output. */
  gaps: number[][];
  /** What each picture that goes out costs the desktop's main loop. */
  loop: BusyLoop;
}

/** In milliseconds. */
interface BusyLoop {
  busy: number;
  /** The part of it that collects memory. */
  collecting: number;
}

async function measureDesktop(): Promise<Row[]> {
  const watched = await openWatchedDesktop();
  await pause(WARM_UP_MS);
  const empty = await watch(watched);
  await watched.play(GRAPHICS);
  // The graphics get the same time to settle as the desktop had, so that their start does not fall
  // into the measured span.
  await pause(WARM_UP_MS);
  const onAir = await watch(watched);
  await watched.close();
  return rows(onAir, empty);
}

function rows({ gaps, loop }: Watched, empty: Watched): Row[] {
  // The worse output decides. With 200 and 196 gaps in 8 seconds this is 24.5, which just meets 98
  // percent of 25.
  const slowest = Math.min(...gaps.map((times) => times.length)) / SECONDS;
  // An output without any gaps makes this NaN, which fails the target.
  const late = Math.max(...gaps.map((times) => percentile(times, 0.95)));
  return [
    {
      what: 'new pictures a second, as a receiver sees them',
      measured: slowest.toFixed(1),
      baseline: `${FPS} (an even clock)`,
      target: `${FPS}`,
      reached: slowest >= FPS * 0.98,
    },
    {
      what: 'time between them, 95th percentile',
      measured: `${late.toFixed(0)} ms`,
      baseline: `${1000 / FPS} ms (an even clock)`,
      target: 'under 60 ms',
      reached: late < 60,
    },
    {
      what: 'main event loop of the desktop for each picture',
      measured: `${loop.busy.toFixed(2)} ms`,
      baseline: `${empty.loop.busy.toFixed(2)} ms (nothing on air)`,
      target: 'under 2 ms',
      reached: loop.busy < 2,
    },
    {
      what: 'of that, collecting memory',
      measured: `${loop.collecting.toFixed(2)} ms`,
      baseline: `${empty.loop.collecting.toFixed(2)} ms (nothing on air)`,
      target: 'under 0.5 ms',
      reached: loop.collecting < 0.5,
    },
  ];
}

async function watch({ desktop, watch: watchOutputs }: WatchedDesktop): Promise<Watched> {
  const before = await howBusy(desktop);
  const gaps = await watchOutputs(() => pause(SECONDS * 1000));
  const after = await howBusy(desktop);
  // The pictures that should go out, not those that came: two outputs make 400, so 600 ms of busy
  // loop count as 1.5 ms for each.
  const pictures = gaps.length * FPS * SECONDS;
  return {
    gaps,
    loop: {
      busy: (after.busy - before.busy) / pictures,
      collecting: (after.collecting - before.collecting) / pictures,
    },
  };
}

/**
 * Must stay in step with the signals sent to the desktop, as its answers carry this number.
 */
let asked = 0;

async function howBusy(desktop: WholeDesktop): Promise<BusyLoop> {
  asked += 1;
  desktop.process.kill('SIGUSR2');
  // The number keeps an earlier answer from being taken for this one, and the line end keeps a
  // half-written second figure from matching.
  const [, busy, collecting] = await desktop.says(new RegExp(`busy ${asked}: (\\S+) (\\S+)\n`));
  return { busy: Number(busy), collecting: Number(collecting) };
}
