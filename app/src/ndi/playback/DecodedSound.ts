import { LONGEST_WITHOUT_SOUND_MS } from '../../../shared/music.ts';
import { type FfmpegEnd, type FfmpegRun, runFfmpeg } from '../../utils/runFfmpeg.ts';
import { clockNow } from '../clock.ts';
import { CHANNELS, FRAME_BYTES, fadeInterleavedEdge, SECOND_BYTES, START_FADE_SAMPLES } from '../sound/audioBlocks.ts';

/** Decoding rests with so much ahead of what is played, until so little is left. */
const MOST_AHEAD_BYTES = 1.5 * SECOND_BYTES;
const LEAST_AHEAD_BYTES = 0.5 * SECOND_BYTES;

interface Listener {
  onMore(): void;
  onEnd(end: FfmpegEnd): void;
  /**
   * A decoder failed after it had given something. Whoever listens to it gets another one, which goes on where the
   * decoded sound ends, and hears whether anything more can come.
   */
  onBrokeOff?: ((goesOn: boolean) => void) | undefined;
}

/** The sound of a file from one of its seconds on, decoded ahead of what is played. */
export class DecodedSound {
  /** What nobody has taken yet. */
  buffer: Buffer = Buffer.alloc(0);
  /** When some last came; 0 before any. */
  lastCameAt = 0;
  /** Nothing more will come. */
  ended = false;
  /** There is less of it than there should be. */
  failed = false;
  /** Enough is decoded for now. */
  isResting = false;
  private decoder: FfmpegRun | null = null;
  /** Where in the file the decoder began, and how much it has given. */
  private from: number;
  private bytes = 0;

  constructor(
    private readonly firstSecond: number,
    private readonly argsFrom: (second: number) => string[],
    private readonly listener: Listener,
  ) {
    this.from = firstSecond;
  }

  get isDecoding(): boolean {
    return this.decoder !== null;
  }

  get decoderPid(): number | undefined {
    return this.decoder?.pid;
  }

  /** One that rests isn't. */
  isStalled(now: number, begunAt = now): boolean {
    return !this.isResting && now - (this.lastCameAt || begunAt) > LONGEST_WITHOUT_SOUND_MS;
  }

  begin(): void {
    try {
      this.decoder = this.decode();
    } catch (failure) {
      this.decoderEnded({ code: null, stopped: false, words: '', failure: failure as Error });
    }
  }

  private decode(): FfmpegRun {
    const decoder = runFfmpeg(this.argsFrom(this.from), { purpose: 'media audio', yields: false, mostWords: 4096 });
    // what it made last may still lie in the pipe when the process is gone
    const emptied = new Promise((resolve) => decoder.output.once('close', resolve));
    // also of one that was replaced something may still come
    decoder.output.on('data', (bytes: Buffer) => this.decoder === decoder && this.receive(bytes));
    void Promise.all([decoder.ended, emptied]).then(([end]) => {
      if (this.decoder === decoder) this.decoderEnded(end);
    });
    return decoder;
  }

  private receive(bytes: Buffer): void {
    this.lastCameAt = clockNow();
    this.buffer = Buffer.concat([this.buffer, bytes]);
    this.bytes += bytes.length;
    if (this.buffer.length >= MOST_AHEAD_BYTES) {
      this.isResting = true;
      this.decoder?.output.pause();
    }
    this.listener.onMore();
  }

  private decoderEnded(end: FfmpegEnd): void {
    this.decoder = null;
    this.failed = !end.stopped && end.code !== 0;
    if (this.failed && this.lastCameAt > 0 && this.listener.onBrokeOff) {
      // one that followed another has to come further
      const goesOn = this.from === this.firstSecond || this.bytes >= SECOND_BYTES;
      this.listener.onBrokeOff(goesOn);
      if (goesOn) {
        this.goOn();
        return;
      }
    }
    this.ended = true;
    this.listener.onEnd(end);
  }

  private goOn(): void {
    const half = this.buffer.length % FRAME_BYTES;
    this.buffer = this.buffer.subarray(0, this.buffer.length - half);
    this.from += (this.bytes - half) / SECOND_BYTES;
    this.bytes = 0;
    this.isResting = false;
    this.lastCameAt = clockNow();
    this.begin();
  }

  /** Its decoder hangs, and isn't waited for any more. */
  replaceDecoder(): void {
    this.endDecoder();
    this.decoderEnded({ code: null, stopped: false, words: '' });
  }

  /** The next bytes, or all that are left. */
  take(bytes: number): Buffer {
    const taken = this.buffer.subarray(0, bytes);
    this.buffer = this.buffer.subarray(bytes);
    if (this.isResting && this.buffer.length <= LEAST_AHEAD_BYTES) {
      this.isResting = false;
      this.decoder?.output.resume();
    }
    return taken;
  }

  /** So many samples of silence come first, and then what is there. */
  delay(samples: number): void {
    fadeInterleavedEdge(this.buffer, CHANNELS, Math.floor(this.buffer.length / FRAME_BYTES), 'in', START_FADE_SAMPLES);
    this.buffer = Buffer.concat([Buffer.alloc(samples * FRAME_BYTES), this.buffer]);
  }

  /** Nobody wants what is left. */
  clear(): void {
    this.buffer = Buffer.alloc(0);
  }

  stop(): void {
    this.clear();
    this.endDecoder();
  }

  private endDecoder(): void {
    const { decoder } = this;
    this.decoder = null;
    decoder?.stop();
    decoder?.output.destroy();
  }
}
