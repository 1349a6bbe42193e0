import { setTimeout as pause } from 'node:timers/promises';
import { clockNow } from '../clock.ts';
import type { EngineCore } from '../EngineCore.ts';
import type { NdiOutput } from '../outputs.ts';
import type { EngineSettings } from '../settings.ts';
import { SAMPLE_RATE } from '../sound/audioBlocks.ts';
import { advertisedRate, sendFrameRate } from './frameRates.ts';
import { hold, letGo } from './heldPictures.ts';

/** The loop looks at its schedule at least so often: a new rate or a stop is noticed in that time. */
const WAKE_INTERVAL_MS = 50;
const FIRST_FRAME_POLL_MS = 10;
const FAILURE_PAUSE_MS = 100;
/** A power of two, so that the steps add up exactly. */
const SLIP_STEPS = 4;

/** False when no sender process is there to take the frame. */
export type SendVideo = (
  output: NdiOutput,
  frame: Buffer,
  timecode: bigint,
  id: number,
  frameRate: number,
) => Promise<boolean>;

const sleep = (milliseconds: number) => pause(milliseconds, undefined, { ref: false });

/** Sends the newest picture once per frame interval, whether or not the page painted since. */
export async function runVideoLoop(core: EngineCore, output: NdiOutput, sendVideo: SendVideo): Promise<void> {
  let due = clockNow();
  let rate = 0;
  let phase = 0;
  let steer = steering();
  const nextSamples = samplesPerFrame(core.settings);
  let id = 0;
  while (output.active) {
    if (!output.picture.isThere) {
      // an output without a picture sends nothing: receivers would keep a black flash
      due = clockNow();
      await sleep(FIRST_FRAME_POLL_MS);
      continue;
    }
    const wanted = sendFrameRate(core, output);
    if (wanted !== rate) {
      rate = wanted;
      due = startAtOnce(output, due);
      phase = 0;
      steer = steering();
    }
    const wait = due + phase - clockNow();
    if (wait > 0) {
      await sleep(Math.min(WAKE_INTERVAL_MS, wait));
      continue;
    }
    const atClockRate = rate === core.settings.clockRate;
    const interval = atClockRate ? (1000 * core.settings.frameRateD) / core.settings.frameRateN : 1000 / rate;
    const samples = BigInt(atClockRate ? nextSamples() : Math.round(SAMPLE_RATE / rate));
    phase = steer(phase, interval, clockNow() - output.picture.paintedAt);
    id += 1;
    const delivered = await deliver(core, output, id, rate, sendVideo);
    output.timeline.movePicture(samples);
    due += interval;
    if (!delivered) await sleep(FAILURE_PAUSE_MS);
    // one frame late is made up for, more would come as a burst
    if (clockNow() - due - phase > interval) due = clockNow() - phase;
    output.timeline.joinSound(due, samples);
  }
}

/**
 * Pages paint on a clock of their own, a little unevenly. Sent half an interval after its paint, each picture goes out
 * once; close to it, some would be sent twice and others never. Once the clocks are a whole picture apart, the sends
 * make up for it in a few steps.
 */
function steering() {
  let left = 0;
  return (phase: number, interval: number, age: number): number => {
    if (left !== 0) {
      const step = (Math.sign(left) * interval) / SLIP_STEPS;
      left -= step;
      return phase + step;
    }
    if (age > interval) return phase;
    const wanted = phase + (interval / 2 - age) / 10;
    if (Math.abs(wanted) <= interval / 2) return wanted;
    left = -Math.sign(wanted) * interval;
    return phase;
  };
}

/** The frame before had its time until `due`; what it doesn't use is given back, so that picture and sound stay together. */
function startAtOnce(output: NdiOutput, due: number): number {
  const now = clockNow();
  if (due > now) output.timeline.movePicture(-BigInt(Math.round(((due - now) * SAMPLE_RATE) / 1000)));
  return now;
}

async function deliver(
  core: EngineCore,
  output: NdiOutput,
  id: number,
  rate: number,
  sendVideo: SendVideo,
): Promise<boolean> {
  const { picture, timeline, width, height } = output;
  const { frame } = picture;
  const timecode = timeline.timecodeAt(timeline.picture);
  const wasNotSent = picture.markSent();
  hold(frame);
  if (core.feeds.isStreamed(output.id)) hold(frame); // for good: nobody knows when a stream has written it
  core.feeds.notifyStream(output.id, 'video', {
    outputId: output.id,
    width,
    height,
    ...advertisedRate(core, rate),
    pixelFormat: 'bgra',
    timecode: String(timecode),
    frame,
  });
  try {
    if (await sendVideo(output, frame, timecode, id, rate)) {
      core.clearOutputError(output, 'NDI_VIDEO_SEND_FAILED');
      return true;
    }
    if (!core.stopping && output.lastError?.code !== 'NDI_SENDER_UNAVAILABLE') {
      core.recordOutputError(output, new Error('NDI sender worker is not ready'), 'NDI_SENDER_UNAVAILABLE');
    }
  } catch (error) {
    if (output.active) core.recordOutputError(output, error, 'NDI_VIDEO_SEND_FAILED');
  } finally {
    letGo(frame);
  }
  wasNotSent();
  return false;
}

/** Spreads 48 kHz over frames of a rate that doesn't divide it: 800, 801, 801, … at 60000/1001. */
export function samplesPerFrame({ frameRateN, frameRateD }: EngineSettings): () => number {
  let left = 0;
  return () => {
    const due = left + SAMPLE_RATE * frameRateD;
    left = due % frameRateN;
    return Math.max(1, Math.floor(due / frameRateN));
  };
}
