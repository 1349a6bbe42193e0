import type { ChildProcess } from 'node:child_process';
import { isDesktopRuntime } from '../../config/runtime.ts';
import { requireRoomForHelper, startHelper } from '../../platform/startHelper.ts';
import { refuseOnFullDisk } from '../../utils/files/storageRoom.ts';
import { cancelled } from './cancelled.ts';
import { removeLeftExports } from './exportFolder.ts';
import type { ExportOptions, ExportOrder, ExportReport, OrderMessage } from './exportTypes.ts';

const SCRIPT = new URL('./export-process.ts', import.meta.url);

/** A share that hangs holds up whoever writes there, also when he should end: the others in the queue go on. */
const LONGEST_START_MS = 60_000;
const LONGEST_END_MS = 10_000;
/** A film can have gigabytes. */
const LOOK_AT_DISK_MS = 1000;

/** One export in a process of its own: whoever drives the browser and reads films is too busy to clock the outputs. */
export async function runExport(
  order: ExportOrder,
  { signal, onProgress }: Pick<ExportOptions, 'signal' | 'onProgress'>,
): Promise<string> {
  requireRoomForHelper();
  const exporter = startHelper(SCRIPT, { name: 'export' });
  for (const pipe of [exporter.stdout!, exporter.stderr!])
    pipe.on('data', (words) => console.log(String(words).trim()));
  let giveUp: (reason: Error) => void = () => {};
  const givenUp = new Promise<never>((_, reject) => {
    giveUp = reject;
  });
  exporter.on('error', giveUp);
  let patience: NodeJS.Timeout | undefined;
  const waitFor = (ms: number, reason: Error) => {
    clearTimeout(patience);
    patience = setTimeout(() => {
      exporter.kill('SIGKILL');
      giveUp(reason);
    }, ms);
  };
  const cancel = () => {
    tell(exporter, { type: 'cancel' });
    waitFor(LONGEST_END_MS, cancelled());
  };
  signal?.addEventListener('abort', cancel, { once: true });
  const disk = watchDisk(order.exportsFolder, cancel);
  waitFor(LONGEST_START_MS, new Error("The film can't be saved: its folder does not answer"));
  exporter.on('message', (report: ExportReport) => {
    if (!signal?.aborted) clearTimeout(patience);
    if (report.type === 'progress') onProgress?.(report.progress);
  });
  tell(exporter, { type: 'export', order });
  try {
    return await Promise.race([filmOf(exporter, signal), givenUp]);
  } catch (error) {
    throw disk.refusal ?? error;
  } finally {
    clearInterval(disk.watch);
    clearTimeout(patience);
    signal?.removeEventListener('abort', cancel);
  }
}

/** On the hosted service others need the disk, too. */
function watchDisk(folder: string, onLittleLeft: () => void) {
  const disk: { watch?: NodeJS.Timeout; refusal?: unknown } = {};
  const look = () => {
    try {
      refuseOnFullDisk(folder);
    } catch (error) {
      clearInterval(disk.watch);
      disk.refusal = error;
      onLittleLeft();
    }
  };
  if (!isDesktopRuntime()) disk.watch = setInterval(look, LOOK_AT_DISK_MS);
  return disk;
}

const tell = (exporter: ChildProcess, message: OrderMessage) => exporter.connected && exporter.send(message, () => {});

/** What its last word was counts once the process has ended. One that ended without any leaves half a film behind. */
async function filmOf(exporter: ChildProcess, signal: AbortSignal | undefined): Promise<string> {
  let outcome: Exclude<ExportReport, { type: 'progress' }> | undefined;
  exporter.on('message', (report: ExportReport) => {
    if (report.type !== 'progress') outcome = report;
  });
  await new Promise((closed) => exporter.once('close', closed));
  if (outcome?.type === 'written') return outcome.file;
  if (outcome) throw failureOf(outcome);
  const reason = signal?.aborted ? cancelled() : new Error('The process that makes the film ended');
  await removeLeftExports().catch(() => {});
  throw reason;
}

function failureOf(report: Extract<ExportReport, { type: 'refused' | 'fatal' }>): Error {
  if (report.type === 'fatal') return new Error(report.error.message);
  const error = new Error(report.message);
  error.name = report.name;
  return error;
}
