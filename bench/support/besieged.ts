import { monitorEventLoopDelay } from 'node:perf_hooks';
import type { NdiService } from '../../app/src/ndi/NdiService.ts';
import { throughEngine } from '../outputs.ts';
import { percentile } from '../report.ts';

/** What else the engine does meanwhile: the function of that name in a module. Its answer tells how that went. */
export interface Besides {
  module: string;
  /** Of the account whose media it plays. */
  renderToken: string;
  connectionId: number;
}
export type Work = (engine: NdiService, besides: Besides) => () => Record<string, number>;

/** A desktop in one process: the server, and the engine with two outputs. Measures them whenever it is asked to. */
const [script = '', seconds] = process.argv.slice(2);
const { startServer } = await import(script);
const { port } = (await startServer()).address();
const url = `http://127.0.0.1:${port}`;
// As the controller does before anything is on air.
for (const path of ['/controller', '/api/templates']) await (await fetch(url + path)).text();
process.send?.(url);

process.on('message', async ({ besides }: { besides?: Besides }) => {
  const work: Work | undefined = besides && (await import(besides.module)).work;
  let howItWent: ReturnType<Work> | undefined;
  const delay = monitorEventLoopDelay({ resolution: 1 });
  const settled = (engine: NdiService) => {
    delay.enable();
    howItWent = work?.(engine, besides!);
    process.send?.('settled');
  };
  const { sent, dropped, delays } = await throughEngine(Number(seconds), settled, {
    serverBaseUrl: url,
    renderToken: besides?.renderToken ?? 'bench',
  });
  delay.disable();
  process.send?.({
    sent,
    dropped,
    p95: percentile(delays, 0.95),
    p99: delay.percentile(99) / 1e6,
    besides: howItWent?.() ?? {},
  });
});
process.on('disconnect', () => process.exit());
