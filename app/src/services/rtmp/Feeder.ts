import type { Writable } from 'node:stream';
import type { BridgeStatistics } from './bridgeMessages.ts';
import { mediaTimeOf, ProgressLines } from './encoderText.ts';
import { Playout, TICK_MS } from './Playout.ts';

const VIDEO_QUEUE_LIMIT = 1920 * 1080 * 4 * 4;
const AUDIO_QUEUE_LIMIT = 48_000 * 2 * 4 * 4;
/** Pairs that are written before the server has accepted the stream. */
const CONNECTING_PAIRS = 10;
/** ffmpeg's words for a server that is gone, also of its later versions. */
const SERVER_LOST = /av_interleaved_write_frame\(\): |to the muxer: |muxing a packet/;
const BACK_PRESSURE_MS = 5;
const MAX_DELAY_MS = 200;

/** Writes picture and sound to ffmpeg in pairs, one every 20 ms, so that back-pressure on one holds both. */
export class Feeder {
  private readonly playout = new Playout();
  private readonly lines = new ProgressLines();
  private live = false;
  private stopped = false;
  private nextTickAt = 0;
  private timer?: NodeJS.Timeout;

  constructor(
    private readonly video: Writable,
    private readonly audio: Writable,
  ) {}

  addPicture(at: number, durationMs: number, data: Buffer): void {
    this.playout.addPicture({ at, durationMs, data });
    this.startWhenFilled();
  }

  addSound(at: number, interleaved: Buffer): void {
    this.playout.addSound(at, interleaved);
    this.startWhenFilled();
  }

  /** The first media time in ffmpeg's progress says that the server takes the stream. */
  takeProgress(chunk: string): void {
    if (this.live || !this.lines.take(chunk).some((line) => mediaTimeOf(line) > 0)) return;
    this.live = true;
    this.playout.goLive();
  }

  /** Without its server ffmpeg takes no more pictures, but ends only once nothing can come any more. */
  takeWords(chunk: string): void {
    if (!SERVER_LOST.test(chunk)) return;
    this.stop();
    this.video.destroy();
    this.audio.destroy();
  }

  statistics(): BridgeStatistics {
    return this.playout.statistics();
  }

  stop(): void {
    this.stopped = true;
    clearTimeout(this.timer);
  }

  private startWhenFilled(): void {
    if (this.nextTickAt > 0 || this.stopped || !this.playout.isFilled()) return;
    this.nextTickAt = performance.now();
    this.tick();
  }

  private tick(): void {
    if (this.stopped) return;
    const pause = this.playPair();
    if (pause > 0) this.nextTickAt = performance.now() + pause;
    this.timer = setTimeout(() => this.tick(), Math.max(0, this.nextTickAt - performance.now()));
  }

  /** Says how long to pause when nothing can be written now. */
  private playPair(): number {
    const { video, audio, playout } = this;
    const waitsForServer = !this.live && playout.counts.frames >= CONNECTING_PAIRS;
    if (!video.writable || !audio.writable || waitsForServer) return TICK_MS;
    if (video.writableLength > VIDEO_QUEUE_LIMIT || audio.writableLength > AUDIO_QUEUE_LIMIT) return BACK_PRESSURE_MS;
    const pair = playout.next();
    if (!pair) return TICK_MS;
    video.write(pair.picture);
    audio.write(pair.sound);
    this.nextTickAt += TICK_MS;
    // a delay is made up for as long as the queues hold what was missed
    return performance.now() - this.nextTickAt > MAX_DELAY_MS ? TICK_MS : 0;
  }
}
