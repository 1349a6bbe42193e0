import { type ChildProcess, spawn } from 'node:child_process';
import type { Socket } from 'node:net';
import { constants, setPriority } from 'node:os';
import type { Readable } from 'node:stream';
import { codeOf, messageOf } from '../utils/errors.ts';
import { ffmpegExecutable } from '../utils/ffmpegExecutable.ts';

export interface FfmpegOrder {
  args: string[];
  /** What it is for, as it reads in a log. */
  purpose: string;
  /** Gives way to everything else on this computer. */
  yields: boolean;
  /** How much of its own words is kept. */
  mostWords: number;
}

export interface FfmpegEnd {
  /** 0: it made all that there was to make. Null when a signal ended it, or when it never started. */
  code: number | null;
  /** We ended it ourselves: its reader left, or its time was over. */
  stopped: boolean;
  /** What it said of errors. */
  words: string;
  /** Why it didn't start. */
  failure?: Error;
}

export interface FfmpegRun {
  /** Unknown until it runs. */
  readonly pid: number | undefined;
  /** What it makes. It waits while nobody reads on. */
  readonly output: Readable;
  /** Settles when the process is gone, whatever way, or can't be ended; never fails. */
  readonly ended: Promise<FfmpegEnd>;
  stop(): void;
}

/** Who waits for a dead disk isn't even killed before that answers: nobody waits for him. */
const LONGEST_END_MS = 2000;

const LAST_WORDS = 4096;

/** What it reads broke off. ffmpeg takes that for the end and only says so, each version in its own way. */
function brokeOff(args: string[], lastWords: string): boolean {
  const source = args[args.indexOf('-i') + 1];
  return lastWords.split('\n').some((line) => {
    const isOfReading = line.startsWith(`${source}: `) || line.includes('Error during demuxing: ');
    return isOfReading && !line.includes('Invalid data'); // a damaged file has no more than that
  });
}

/** ffmpeg as a child of this process. What it makes goes to the connection, if there is one. */
export function spawnFfmpeg(order: FfmpegOrder, connection?: Socket): FfmpegRun {
  const { args, purpose, yields, mostWords } = order;
  const child = spawn(ffmpegExecutable!, args, { stdio: ['ignore', connection ?? 'pipe', 'pipe'], windowsHide: true });
  if (yields) lowerFfmpegPriority(child, purpose);
  const said = child.stderr; // there is none when no more files can be opened
  let words = '';
  let lastWords = '';
  said?.setEncoding('utf8').on('data', (more: string) => {
    words = (words + more).slice(0, mostWords);
    lastWords = (lastWords + more).slice(-LAST_WORDS);
  });
  let stopped = false;
  let abandon = () => {};
  const isThere = () => child.exitCode === null && child.signalCode === null;
  const ended = new Promise<FfmpegEnd>((resolve) => {
    const end = (how: Pick<FfmpegEnd, 'code' | 'failure'>) => resolve({ ...how, stopped, words });
    abandon = () => {
      if (!isThere()) return;
      end({ code: null });
      child.stdout?.destroy();
    };
    child.once('error', (failure) => {
      if (child.pid === undefined) end({ code: null, failure });
    });
    child.once('exit', (code) => {
      const leave = () => end({ code: code === 0 && brokeOff(args, lastWords) ? 1 : code });
      // its last words may still be on their way, but what it made can lie unread for as long as somebody likes
      if (!said || said.readableEnded) leave();
      else said.once('close', leave);
    });
  });
  const stop = () => {
    if (!isThere() || stopped) return;
    stopped = true;
    child.kill('SIGKILL');
    setTimeout(abandon, LONGEST_END_MS).unref();
  };
  return { pid: child.pid, output: connection ?? child.stdout!, ended, stop };
}

function lowerFfmpegPriority({ pid }: Pick<ChildProcess, 'pid'>, purpose: string): void {
  if (!pid) return;
  try {
    setPriority(pid, constants.priority.PRIORITY_BELOW_NORMAL);
  } catch (error) {
    // it has ended already
    if (codeOf(error) === 'ESRCH' || (error as { info?: { code?: string } }).info?.code === 'ESRCH') return;
    console.warn(`[Torva] Could not lower FFmpeg priority for ${purpose}:`, messageOf(error));
  }
}
