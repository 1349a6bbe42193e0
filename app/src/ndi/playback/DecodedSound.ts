import { LONGEST_WITHOUT_SOUND_MS } from '../../../shared/music.ts';
import { clockNow } from '../clock.ts';
import { CHANNELS, FRAME_BYTES, fadeInterleavedEdge, SECOND_BYTES, START_FADE_SAMPLES } from '../sound/audioBlocks.ts';
import { type SoundEnding, type SoundSource, SoundStream } from './SoundStream.ts';

/** Decoding rests with so much ahead of what is played, until so little is left. */
const MOST_AHEAD_BYTES = 1.5 * SECOND_BYTES;
const LEAST_AHEAD_BYTES = 0.5 * SECOND_BYTES;

interface Listener {
  onMore(): void;
  onEnd(ending: SoundEnding): void;
  /**
   * It broke off after something had come. Whoever listens to it gets a new one, which goes on where the decoded sound
   * ends, and hears whether anything more can come.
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
  private stream: SoundStream | null = null;
  /** Where in the file the stream began, and how much it has given. */
  private from: number;
  private bytes = 0;

  constructor(
    private readonly firstSecond: number,
    private readonly sourceFrom: (second: number) => SoundSource,
    private readonly listener: Listener,
  ) {
    this.from = firstSecond;
  }

  get isDecoding(): boolean {
    return this.stream !== null;
  }

  /** One that rests isn't. */
  isStalled(now: number, begunAt = now): boolean {
    return !this.isResting && now - (this.lastCameAt || begunAt) > LONGEST_WITHOUT_SOUND_MS;
  }

  begin(): void {
    this.stream = new SoundStream(
      this.sourceFrom(this.from),
      (sound) => this.receive(sound),
      (ending) => this.streamEnded(ending),
    );
  }

  private receive(bytes: Buffer): void {
    this.lastCameAt = clockNow();
    this.buffer = Buffer.concat([this.buffer, bytes]);
    this.bytes += bytes.length;
    if (this.buffer.length >= MOST_AHEAD_BYTES) {
      this.isResting = true;
      this.stream?.rest();
    }
    this.listener.onMore();
  }

  private streamEnded(ending: SoundEnding): void {
    this.stream = null;
    this.failed = !ending.isWhole;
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
    this.listener.onEnd(ending);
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

  /** Nothing comes any more, and isn't waited for. */
  giveUpStream(): void {
    this.endStream();
    this.streamEnded({ isWhole: false });
  }

  /** The next bytes, or all that are left. */
  take(bytes: number): Buffer {
    const taken = this.buffer.subarray(0, bytes);
    this.buffer = this.buffer.subarray(bytes);
    if (this.isResting && this.buffer.length <= LEAST_AHEAD_BYTES) {
      this.isResting = false;
      this.stream?.goOn();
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
    this.endStream();
  }

  private endStream(): void {
    this.stream?.stop();
    this.stream = null;
  }
}
