import { type ChildProcess, spawn } from 'node:child_process';
import { constants, setPriority } from 'node:os';
import type { Readable, Writable } from 'node:stream';
import { codeOf, messageOf, ServiceError } from './errors.ts';
import { ffmpegExecutable } from './ffmpegExecutable.ts';

export interface FfmpegOptions {
  /** What it is for, as it reads in a log. */
  purpose: string;
  /** Gives way to everything else on this computer. What is on air doesn't. */
  yields?: boolean;
  /** Ends it when it takes longer. */
  deadlineMs?: number;
  /** How much of its own words is kept. */
  mostWords?: number;
}

export interface FfmpegEnd {
  /** Null when a signal ended it, or when it never started. */
  code: number | null;
  signal: NodeJS.Signals | null;
  /** We ended it ourselves: its reader left, or its time was over. */
  stopped: boolean;
  /** What it said of errors. */
  words: string;
  /** Why it didn't start. */
  failure?: Error;
}

export interface FfmpegRun {
  readonly pid: number | undefined;
  /** What it makes. It waits while nobody reads on. */
  readonly output: Readable;
  /** Settles when the process is gone, whatever way; never fails. */
  readonly ended: Promise<FfmpegEnd>;
  stop(): void;
}

const MOST_WORDS = 8192;

/** Starts ffmpeg. It ends with its work, when it is stopped, or when its time is over. */
export function runFfmpeg(args: string[], options: FfmpegOptions): FfmpegRun {
  if (!ffmpegExecutable) throw new ServiceError('ffmpeg is not installed on this computer', { statusCode: 503 });
  const { purpose, yields = true, deadlineMs, mostWords = MOST_WORDS } = options;
  const child = spawn(ffmpegExecutable, args, { stdio: ['ignore', 'pipe', 'pipe'], windowsHide: true });
  if (yields) lowerFfmpegPriority(child, purpose);
  let words = '';
  child.stderr.setEncoding('utf8').on('data', (more: string) => {
    words = (words + more).slice(0, mostWords);
  });
  let stopped = false;
  const stop = () => {
    if (child.exitCode !== null || child.signalCode !== null) return;
    stopped = true;
    child.kill('SIGKILL');
  };
  const deadline = deadlineMs === undefined ? undefined : setTimeout(stop, deadlineMs).unref();
  const ended = new Promise<FfmpegEnd>((resolve) => {
    const end = (how: Pick<FfmpegEnd, 'code' | 'signal'> & { failure?: Error }) => {
      clearTimeout(deadline);
      resolve({ ...how, stopped, words });
    };
    child.once('error', (failure) => {
      if (child.pid === undefined) end({ code: null, signal: null, failure });
    });
    child.once('exit', (code, signal) => {
      // its last words may still be on their way, but what it made can lie unread for as long as somebody likes
      if (child.stderr.readableEnded) end({ code, signal });
      else child.stderr.once('close', () => end({ code, signal }));
    });
  });
  return { pid: child.pid, output: child.stdout, ended, stop };
}

/** Sends what ffmpeg makes to somebody who reads at his own pace; when he leaves, it ends. */
export async function pipeFfmpeg(run: FfmpegRun, reader: Writable): Promise<FfmpegEnd> {
  reader.once('close', run.stop);
  if (reader.destroyed) run.stop();
  run.output.pipe(reader);
  return run.ended;
}

/** All that ffmpeg makes, as long as that is no more than is asked for and comes in time. */
export async function collectFfmpeg(
  args: string[],
  { mostBytes, ...options }: FfmpegOptions & { deadlineMs: number; mostBytes: number },
): Promise<{ bytes: Buffer; end: FfmpegEnd }> {
  const run = runFfmpeg(args, options);
  const pieces: Buffer[] = [];
  let length = 0;
  run.output.on('data', (piece: Buffer) => {
    length += piece.length;
    if (length > mostBytes) run.stop();
    else pieces.push(piece);
  });
  const emptied = new Promise((resolve) => run.output.once('close', resolve));
  const [end] = await Promise.all([run.ended, emptied]);
  return { bytes: Buffer.concat(pieces), end };
}

export function lowerFfmpegPriority({ pid }: Pick<ChildProcess, 'pid'>, purpose: string): void {
  if (!pid) return;
  try {
    setPriority(pid, constants.priority.PRIORITY_BELOW_NORMAL);
  } catch (error) {
    // it has ended already
    if (codeOf(error) === 'ESRCH' || (error as { info?: { code?: string } }).info?.code === 'ESRCH') return;
    console.warn(`[Torva] Could not lower FFmpeg priority for ${purpose}:`, messageOf(error));
  }
}
