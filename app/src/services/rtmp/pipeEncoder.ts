/*
 * Runs ffmpeg as a direct child and connects its pipes. A subscription to the output hands
 * pictures and sound to a Feeder, which holds ffmpeg's two input pipes; ffmpeg's words and
 * progress go to the caller's events and to the Feeder as well. endFeed cuts off that supply on
 * exit, on a failed start, on stop and on kill, so it can run more than once for the same encoder.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import type { Readable, Writable } from 'node:stream';
import type { NdiService } from '../../ndi/NdiService.ts';
import { messageOf, ServiceError } from '../../utils/errors.ts';
import type { Encoder, EncoderEvents } from './encoderProcess.ts';
import { Feeder } from './Feeder.ts';
import { ENCODER_STDIO } from './ffmpegArgs.ts';

const STATISTICS_MS = 500;
const STOP_MS = 2200;

export interface PipeRoad {
  ndi: Pick<NdiService, 'subscribeOutputStream'>;
  outputId: string;
  ffmpegPath: string;
  ffmpegArgs: string[];
}

/** ffmpeg as a child of this process, fed with the programme as it goes out. */
export function startPipeEncoder(road: PipeRoad, events: EncoderEvents): Encoder {
  const child = spawn(road.ffmpegPath, road.ffmpegArgs, { stdio: [...ENCODER_STDIO], windowsHide: true });
  const [video, , words, audio, progress] = child.stdio;
  // A stream error that nobody listens to would bring this process down; the end of ffmpeg is told
  // by its exit event instead.
  for (const pipe of [video, audio, progress]) pipe?.on('error', () => {});
  const feeder = new Feeder(video as Writable, audio as Writable);
  (words as Readable).setEncoding('utf8').on('data', (chunk: string) => {
    events.text(chunk);
    feeder.takeWords(chunk);
  });
  (progress as Readable).setEncoding('utf8').on('data', (chunk: string) => {
    events.progress(chunk);
    feeder.takeProgress(chunk);
  });
  const endFeed = feed(road, feeder, events);
  child.on('exit', (code, signal) => {
    endFeed();
    events.exited(code, signal);
  });
  return {
    ready: started(child).catch((error) => {
      endFeed();
      throw error;
    }),
    // The feed stops before the pipes are ended, because a write after end() is an error. The
    // promise resolves only once ffmpeg has exited.
    stop: async () => {
      endFeed();
      (video as Writable).end();
      (audio as Writable).end();
      child.kill('SIGTERM');
      await exited(child);
    },
    kill: () => {
      endFeed();
      child.kill('SIGKILL');
    },
  };
}

async function started(child: ChildProcess): Promise<void> {
  try {
    // A program that can't be started emits 'error' instead of 'spawn', and once() turns that into
    // a rejection.
    await once(child, 'spawn');
  } catch (error) {
    const message = messageOf(error) || 'Could not start the RTMP encoder.';
    throw new ServiceError(message, { code: 'RTMP_ENCODER_START_FAILED' });
  }
}

async function exited(child: ChildProcess): Promise<void> {
  // A child that has already ended emits no further exit event, so waiting for one would never
  // finish.
  if (child.exitCode !== null || child.signalCode !== null) return;
  const timer = setTimeout(() => child.kill('SIGKILL'), STOP_MS);
  await once(child, 'exit');
  clearTimeout(timer);
}

/** Gives ffmpeg what the output shows and plays. */
function feed(road: PipeRoad, feeder: Feeder, events: EncoderEvents): () => void {
  const unsubscribe = road.ndi.subscribeOutputStream(road.outputId, {
    // Dividing the timecode by 10,000 gives milliseconds, the unit of the picture's duration too:
    // a rate of 50/1 makes 1000 * 1 / 50 = 20 ms.
    video: ({ frame, frameRateN, frameRateD, timecode }) =>
      feeder.addPicture(Number(timecode) / 10_000, (1000 * frameRateD) / frameRateN, frame),
    audio: ({ data, timecode }) => feeder.addSound(Number(timecode) / 10_000, data),
  });
  const timer = setInterval(() => events.counted(feeder.statistics()), STATISTICS_MS).unref();
  return () => {
    unsubscribe();
    feeder.stop();
    clearInterval(timer);
  };
}
