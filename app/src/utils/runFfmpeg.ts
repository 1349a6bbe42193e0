import type { ServerResponse } from 'node:http';
import { type FfmpegEnd, type FfmpegRun, spawnFfmpeg } from '../ffmpeg/spawnFfmpeg.ts';
import { orderFfmpeg } from '../ffmpeg/starter.ts';
import { ServiceError } from './errors.ts';
import { ffmpegExecutable } from './ffmpegExecutable.ts';
import { breakOff } from './web/breakOff.ts';

export type { FfmpegEnd, FfmpegRun };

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

const MOST_WORDS = 8192;
const begin = process.platform === 'linux' ? orderFfmpeg : spawnFfmpeg;

/** Starts ffmpeg. It ends with its work, when it is stopped, or when its time is over. */
export function runFfmpeg(args: string[], options: FfmpegOptions): FfmpegRun {
  if (!ffmpegExecutable) throw new ServiceError('ffmpeg is not installed on this computer', { statusCode: 503 });
  const { purpose, yields = true, deadlineMs, mostWords = MOST_WORDS } = options;
  const run = begin({ args, purpose, yields, mostWords });
  if (deadlineMs === undefined) return run;
  const deadline = setTimeout(run.stop, deadlineMs).unref();
  void run.ended.then(() => clearTimeout(deadline));
  return run;
}

/** It made all that there was to make. */
export const isWhole = ({ code, stopped }: FfmpegEnd): boolean => stopped || code === 0;

/** Sends what ffmpeg makes to somebody who reads at his own pace; when he leaves, it ends. */
export async function pipeFfmpeg({ output, stop, ended }: FfmpegRun, reader: ServerResponse): Promise<FfmpegEnd> {
  const leave = () => {
    stop();
    output.destroy();
  };
  reader.once('close', leave);
  if (reader.destroyed) leave();
  const emptied = new Promise((resolve) => output.once('close', resolve));
  output.pipe(reader, { end: false });
  const [end] = await Promise.all([ended, emptied]);
  if (isWhole(end)) reader.end();
  else breakOff(reader);
  return end;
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
