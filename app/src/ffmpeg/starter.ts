import type { ChildProcess } from 'node:child_process';
import { Socket } from 'node:net';
import { startQuietHelper } from '../platform/startHelper.ts';
import type { FfmpegEnd, FfmpegOrder, FfmpegRun } from './spawnFfmpeg.ts';

export type StarterReport =
  | { type: 'ready'; path: string }
  | { type: 'started'; id: number; pid: number | undefined }
  | { type: 'ended'; id: number; end: FfmpegEnd };

interface Ordered {
  started(pid: number | undefined): void;
  ended(end: FfmpegEnd): void;
}

const SCRIPT = new URL('./starter-process.ts', import.meta.url);

let starter: Starter | undefined;
let orders = 0;

/** A small process that starts ffmpeg for this one. */
class Starter {
  readonly path: Promise<string>;
  private readonly process: ChildProcess = startQuietHelper(SCRIPT, { name: 'ffmpeg starter' });
  private readonly ordered = new Map<number, Ordered>();

  constructor() {
    this.path = new Promise((resolve) => {
      this.process.on('message', (report: StarterReport) => {
        if (report.type === 'ready') resolve(report.path);
        else if (report.type === 'started') this.ordered.get(report.id)?.started(report.pid);
        else if (report.type === 'ended') this.over(report.id, report.end);
      });
    });
    // its exit alone might come when nothing keeps this process waiting any more
    for (const end of ['disconnect', 'exit', 'error']) this.process.once(end, () => this.gone());
  }

  /** While something runs, this process waits for its end. */
  add(id: number, order: Ordered): void {
    this.ordered.set(id, order);
    this.process.channel?.ref();
  }

  over(id: number, end: FfmpegEnd): void {
    this.ordered.get(id)?.ended(end);
    this.ordered.delete(id);
    if (this.ordered.size === 0) this.process.channel?.unref();
  }

  private gone(): void {
    if (starter === this) starter = undefined;
    const failure = new Error('The process that starts ffmpeg has ended');
    for (const id of this.ordered.keys()) this.over(id, { code: null, stopped: false, words: '', failure });
  }
}

/** The first order then finds it ready. */
export function wakeStarter(): void {
  starter ??= new Starter();
}

/**
 * Linux copies the map of all its memory for a process that starts another, and with the outputs' pictures that holds up
 * the main loop for 20 to 70 ms each time.
 */
export function orderFfmpeg(order: FfmpegOrder): FfmpegRun {
  wakeStarter();
  const from = starter!;
  const id = ++orders;
  const output = new Socket();
  const run = {
    pid: undefined as number | undefined,
    output,
    ended: new Promise<FfmpegEnd>((resolve) => {
      const started = (pid: number | undefined) => {
        run.pid = pid;
      };
      const ended = (end: FfmpegEnd) => {
        if (end.failure) output.destroy();
        resolve(end);
      };
      from.add(id, { started, ended });
    }),
    // it wants no more: the other side understands
    stop: () => void (isUnasked() ? output.destroy() : output.end()),
  };
  const isUnasked = () => output.pending && !output.connecting;
  const never = (failure?: Error) => from.over(id, { code: null, stopped: !failure, words: '', failure });
  output.on('error', never);
  void from.path.then((path) => {
    if (output.destroyed) return never();
    let isOrdered = false;
    output.once('close', () => {
      if (!isOrdered) never();
    });
    output.connect(path).write(`${JSON.stringify({ id, ...order })}\n`, (failure) => {
      isOrdered = !failure;
    });
  });
  return run;
}
