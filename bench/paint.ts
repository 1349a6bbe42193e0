import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { performance } from 'node:perf_hooks';
import { setTimeout as pause } from 'node:timers/promises';
import { HiddenPage } from '../app/src/platform/painter/HiddenPage.ts';
import { PainterBrowser } from '../app/src/platform/painter/PainterBrowser.ts';
import { percentile, type Row } from './report.ts';
import { measureGraphics } from './support/onAir.ts';

export const name = 'Two hidden 1920x1080 pages, painted with their transparency';

const SIZE = { width: 1920, height: 1080 };
const FPS = 25;
const SECONDS = 8;

const PAGE = `<!doctype html><style>
body { margin: 0; overflow: hidden; font: 600 56px sans-serif; color: #fff }
div { position: absolute; left: 96px; bottom: 96px; width: 900px; padding: 28px 36px; background: #c81e14d9;
  border-radius: 8px; box-shadow: 0 8px 32px #0006; animation: in 1.5s ease-in-out infinite alternate }
@keyframes in { from { transform: translateX(-1000px); opacity: 0 } }
</style><div>Anna Lindqvist<br><small>Reporter, Gothenburg</small></div>`;

interface Measured {
  /** Pictures a second. */
  rate: number;
  /** Time between one picture and the next. */
  gaps: number[];
  translucent: boolean;
}

/** A plain lower third that moves all the time, or the graphics that are named. */
export async function run(graphics: string[]): Promise<Row[]> {
  return graphics.length > 0 ? measureGraphics(graphics) : measureLowerThird();
}

async function measureLowerThird(): Promise<Row[]> {
  const server = createServer((_request, response) => response.setHeader('Content-Type', 'text/html').end(PAGE));
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const painter = new PainterBrowser(`bench-${process.pid}`, () => {});
  const pages = [1, 2].map(() => new HiddenPage(painter, { ...SIZE, fps: FPS }));
  await Promise.all(pages.map((page) => page.load(url)));
  await pause(2000);

  const before = performance.eventLoopUtilization();
  const outputs = await Promise.all(pages.map(measure));
  const { active } = performance.eventLoopUtilization(before);
  const loopMs = active / outputs.reduce((sum, { gaps }) => sum + gaps.length, 0);
  for (const page of pages) page.destroy();
  const plain = await Promise.all(pages.map(() => screencast(painter, url)));
  await painter.close();
  server.close();

  const slowest = Math.min(...outputs.map(({ rate }) => rate));
  const late = Math.max(...outputs.map(({ gaps }) => percentile(gaps, 0.95)));
  return [
    {
      what: 'pictures a second on the slower output',
      measured: slowest.toFixed(1),
      baseline: `${Math.min(...plain).toFixed(1)} (the protocol's screencast)`,
      target: `${FPS}`,
      reached: slowest >= FPS * 0.98 && outputs.every(({ translucent }) => translucent),
    },
    {
      what: 'time between pictures, 95th percentile',
      measured: `${late.toFixed(0)} ms`,
      baseline: `${1000 / FPS} ms (an even clock)`,
      target: 'under 60 ms',
      reached: late < 60,
    },
    {
      what: 'main event loop for each picture',
      measured: `${loopMs.toFixed(2)} ms`,
      baseline: '',
      target: 'under 2 ms',
      reached: loopMs < 2,
    },
  ];
}

async function measure(page: HiddenPage): Promise<Measured> {
  const gaps: number[] = [];
  let translucent = false;
  let last = performance.now();
  const begun = last;
  page.on('paint', ({ bgra }) => {
    const now = performance.now();
    gaps.push(now - last);
    last = now;
    const alpha = bgra[(900 * SIZE.width + 110) * 4 + 3]!;
    translucent ||= alpha > 0 && alpha < 255;
  });
  await pause(SECONDS * 1000);
  page.removeAllListeners('paint');
  return { rate: (gaps.length * 1000) / (performance.now() - begun), gaps, translucent };
}

/** The road that the DevTools protocol has of its own. */
async function screencast(painter: PainterBrowser, url: string): Promise<number> {
  const { session } = await painter.openPage(SIZE.width, SIZE.height);
  let taken = 0;
  session.on('Page.screencastFrame', ({ sessionId }) => {
    taken++;
    session.tell('Page.screencastFrameAck', { sessionId });
  });
  await session.send('Emulation.setDefaultBackgroundColorOverride', { color: { r: 0, g: 0, b: 0, a: 0 } });
  const loaded = once(session, 'Page.loadEventFired');
  await session.send('Page.enable');
  await session.send('Page.navigate', { url });
  await loaded;
  await session.send('Page.startScreencast', { format: 'png' });
  await pause(1000);
  taken = 0;
  await pause(3000);
  return taken / 3;
}
