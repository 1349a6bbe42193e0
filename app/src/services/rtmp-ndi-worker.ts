/*
 * Runs one broadcast in a process of its own: it takes start and stop messages from the parent,
 * opens an NDI source and passes the received frames to ffmpeg's input pipes. After a start, the
 * encoder is spawned first, then the receiver, and a loop hands each picture and sound to the
 * Feeder, which decides when they are written. What ffmpeg prints goes both to the parent as
 * reports and to the Feeder, which learns from it whether the server is there. The flags `started`
 * and `stopping` are shared by the message handlers, the loop and the encoder's events.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import type { Readable, Writable } from 'node:stream';
import type { NdiBinding, ReceivedAudio, ReceivedVideo } from '../ndi/binding.ts';
import { clockNow } from '../ndi/clock.ts';
import { openParentChannel } from '../ndi/helperChannel.ts';
import { startBinding } from '../ndi/startBinding.ts';
import { codeOf, messageOf, ServiceError } from '../utils/errors.ts';
import type { BridgeCommand, BridgeConfig, BridgeReport } from './rtmp/bridgeMessages.ts';
import { Feeder } from './rtmp/Feeder.ts';
import { ENCODER_STDIO } from './rtmp/ffmpegArgs.ts';
import { interleaved } from './rtmp/interleaved.ts';
import { TICK_MS } from './rtmp/Playout.ts';

// Receives one output and feeds ffmpeg with it: full pictures of a broadcast never pass through the desktop process.

const STATISTICS_MS = 500;
/**
 * How long the encoder may take to finish after SIGTERM before it is killed.
 */
const KILL_MS = 750;

let feeder: Feeder | undefined;
let encoder: ChildProcess | undefined;
let started = false;
let stopping = false;

const parent = openParentChannel<BridgeCommand, BridgeReport>(
  { uncaught: 'RTMP_NDI_WORKER_UNCAUGHT', rejection: 'RTMP_NDI_WORKER_REJECTION' },
  (message) => {
    if (message.type === 'start') void start(message.config);
    if (message.type === 'stop') stop();
  },
);

// whatever way this process ends, its encoder ends with it
process.on('exit', () => encoder?.kill('SIGKILL'));

async function start(config: BridgeConfig): Promise<void> {
  // The flag is set before the first await, so a second start message that arrives during startup
  // finds it and does nothing.
  if (started) return;
  started = true;
  try {
    const binding = await startBinding(config.ndiModulePath);
    encoder = await startEncoder(config);
    const receiver = await binding.receive({
      source: config.source,
      colorFormat: binding.COLOR_FORMAT_FASTEST as number,
      bandwidth: binding.BANDWIDTH_HIGHEST as number,
      allowVideoFields: false,
      name: `Torva RTMP ${config.outputId || 'Render'}`,
    });
    const feed = new Feeder(encoder.stdio[0] as Writable, encoder.stdio[3] as Writable);
    feeder = feed;
    // Unreferenced, so this timer alone doesn't keep the process alive.
    setInterval(() => post({ type: 'statistics', ...feed.statistics() }), STATISTICS_MS).unref();
    post({ type: 'ready', source: config.source, pid: encoder.pid ?? null });
    while (!stopping) {
      const frame = await receiver.data();
      // A stop can arrive while the loop waits for data, so the flag is checked again before a
      // frame is used. An empty answer only starts the next wait.
      if (stopping || !frame) continue;
      if (frame.type === 'video') takeVideo(feed, frame);
      if (frame.type === 'audio') takeAudio(feed, binding, frame);
    }
  } catch (error) {
    // Once a stop is under way, errors from the receiver or the pipes belong to the shutdown and
    // aren't reported as fatal.
    if (stopping) return;
    encoder?.kill('SIGKILL');
    fail(error, 'RTMP_NDI_WORKER_FAILED');
  }
}

const post = (message: BridgeReport) => {
  // After a stop the parent hears only of the encoder's exit. `fail` posts directly and so isn't
  // held back by this.
  if (!stopping || message.type === 'encoder-exit') parent.post(message);
};

/** Only code and message: what a failed start carries besides holds the stream key. */
function fail(error: unknown, fallback: string): void {
  parent.post({ type: 'fatal', error: { code: codeOf(error) ?? fallback, message: messageOf(error) } });
  parent.exitSoon(1);
}

async function startEncoder({ ffmpegPath, ffmpegArgs }: BridgeConfig): Promise<ChildProcess> {
  const child = spawn(ffmpegPath, ffmpegArgs, { stdio: [...ENCODER_STDIO], windowsHide: true });
  const [video, , words, audio, progress] = child.stdio;
  // Writing to an ffmpeg that has gone raises an error on the pipe, and without a listener that
  // would bring the process down. The exit handler below reports the end instead.
  for (const pipe of [video, audio, progress]) pipe?.on('error', () => {});
  (words as Readable).setEncoding('utf8').on('data', (chunk: string) => {
    post({ type: 'stderr', chunk });
    feeder?.takeWords(chunk);
  });
  (progress as Readable).setEncoding('utf8').on('data', (chunk: string) => {
    post({ type: 'progress', chunk });
    feeder?.takeProgress(chunk);
  });
  child.on('exit', (code, signal) => {
    post({ type: 'encoder-exit', code, signal, expected: stopping });
    parent.exitSoon(stopping ? 0 : 1);
  });
  try {
    // Rejects if 'error' comes before 'spawn', for example when ffmpeg isn't found. The lasting
    // error listener is attached only afterwards, so a failed start is reported once, through the
    // catch in `start`.
    await once(child, 'spawn');
  } catch (error) {
    throw new ServiceError(messageOf(error), { code: codeOf(error) ?? 'RTMP_ENCODER_START_FAILED' });
  }
  child.on('error', (error) => fail(error, 'RTMP_ENCODER_START_FAILED'));
  return child;
}

/** Times at the source in milliseconds; a binding that tells them in another form is taken by arrival. */
const timeOf = (timecode: unknown) => (typeof timecode === 'bigint' ? Number(timecode / 10n) / 1000 : clockNow());

function takeVideo(feed: Feeder, { data, xres, yres, frameRateN, frameRateD, timecode }: ReceivedVideo): void {
  if (!data?.length) return;
  // UYVY takes two bytes a pixel: 1920 × 1080 gives 4,147,200. Any other length would shift every
  // later picture in the raw stream, so it ends the worker.
  const expected = xres * yres * 2;
  if (!expected || data.length !== expected) {
    const message = `Direct NDI returned ${data.length} video bytes; expected ${expected} UYVY bytes.`;
    throw new ServiceError(message, { code: 'RTMP_NDI_PIXEL_FORMAT_MISMATCH' });
  }
  // The rate is a fraction: 25/1 gives 40 ms, 30000/1001 about 33.37 ms. Where both parts are 0
  // the result is NaN and one tick is taken.
  feed.addPicture(timeOf(timecode), (1000 * frameRateD) / frameRateN || TICK_MS, data);
}

function takeAudio(feed: Feeder, binding: NdiBinding, frame: ReceivedAudio): void {
  if (!frame.data?.length) return;
  const isInterleaved = frame.audioFormat === binding.AUDIO_FORMAT_FLOAT_32_INTERLEAVED;
  feed.addSound(timeOf(frame.timecode), isInterleaved ? frame.data : interleaved(frame));
}

function stop(): void {
  if (stopping) return;
  // Set before the encoder is told to end, so that its exit is reported as expected and this
  // process ends with 0.
  stopping = true;
  feeder?.stop();
  (encoder?.stdio[0] as Writable | undefined)?.end();
  (encoder?.stdio[3] as Writable | undefined)?.end();
  encoder?.kill('SIGTERM');
  setTimeout(() => {
    encoder?.kill('SIGKILL');
    process.exit(0);
  }, KILL_MS).unref();
  // Without an encoder no exit event will come to end the process.
  if (!encoder) parent.exitSoon(0);
}
