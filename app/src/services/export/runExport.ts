import { requireRoomForHelper, startHelper } from '../../platform/startHelper.ts';
import { cancelled } from './cancelled.ts';
import { removeLeftExports } from './exportFolder.ts';
import type { ExportOptions, ExportOrder, ExportReport, OrderMessage } from './exportTypes.ts';

const SCRIPT = new URL('./export-process.ts', import.meta.url);

/** A share that hangs holds up whoever writes there, also when he should end: the others in the queue go on. */
const LONGEST_START_MS = 60_000;
const LONGEST_END_MS = 10_000;

/** One export in a process of its own: whoever drives the browser and reads films is too busy to clock the outputs. */
export async function runExport(
  order: ExportOrder,
  { signal, onProgress }: Pick<ExportOptions, 'signal' | 'onProgress'>,
): Promise<string> {
  requireRoomForHelper();
  const exporter = startHelper(SCRIPT, { name: 'export' });
  for (const pipe of [exporter.stdout!, exporter.stderr!])
    pipe.on('data', (words) => console.log(String(words).trim()));
  const tell = (message: OrderMessage) => exporter.connected && exporter.send(message, () => {});
  let patience: NodeJS.Timeout | undefined;
  let cancel = () => {};
  try {
    return await new Promise<string>((resolve, reject) => {
      const waitFor = (ms: number, reason: Error) => {
        clearTimeout(patience);
        patience = setTimeout(() => {
          exporter.kill('SIGKILL');
          reject(reason);
        }, ms);
      };
      cancel = () => {
        tell({ type: 'cancel' });
        waitFor(LONGEST_END_MS, cancelled());
      };
      signal?.addEventListener('abort', cancel, { once: true });
      waitFor(LONGEST_START_MS, new Error("The film can't be saved: its folder does not answer"));
      let end = () => {
        const reason = signal?.aborted ? cancelled() : new Error('The process that makes the film ended');
        const leave = () => reject(reason);
        removeLeftExports().then(leave, leave);
      };
      exporter.on('message', (report: ExportReport) => {
        if (!signal?.aborted) clearTimeout(patience);
        if (report.type === 'progress') onProgress?.(report.progress);
        else if (report.type === 'written') end = () => resolve(report.file);
        else end = () => reject(failureOf(report));
      });
      exporter.once('error', reject);
      exporter.once('close', () => end());
      tell({ type: 'export', order });
    });
  } finally {
    clearTimeout(patience);
    signal?.removeEventListener('abort', cancel);
  }
}

function failureOf(report: Extract<ExportReport, { type: 'refused' | 'fatal' }>): Error {
  if (report.type === 'fatal') return new Error(report.error.message);
  const error = new Error(report.message);
  error.name = report.name;
  return error;
}
