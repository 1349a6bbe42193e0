import { BLOCK_MS, CHANNELS, SAMPLE_RATE } from '../../ndi/sound/audioBlocks.ts';
import type { BridgeStatistics } from './bridgeMessages.ts';

export const TICK_MS = 20;
const TICK_BYTES = (SAMPLE_RATE / 1000) * TICK_MS * CHANNELS * 4;
const SILENCE = Buffer.alloc(TICK_BYTES);
const PICTURE_LIMIT = 30;
/** Over a second: sound arrives in bursts, and a gap in it is heard. */
const SOUND_LIMIT = 60;
/** Held before the first tick and kept when the server accepts the stream. */
const RESERVE = 6;
/** Sound comes in blocks of 200 ms: until the next one arrives, a whole one has to be there. */
const SOUND_RESERVE = RESERVE + BLOCK_MS / TICK_MS;
/** Timecodes that lie further apart than this belong to different clocks. */
const SAME_CLOCK_MS = 2000;

interface Picture {
  /** Time of the frame at its source, in milliseconds. */
  at: number;
  durationMs: number;
  data: Buffer;
}
interface Sound {
  at: number;
  data: Buffer;
}

/** Picture and sound in step: every 20 ms one block of sound and the picture that belongs to it. */
export class Playout {
  readonly counts: Omit<BridgeStatistics, 'videoQueueDepth' | 'audioQueueDepth'> = {
    frames: 0,
    audioBlocks: 0,
    receivedFrames: 0,
    receivedAudioBlocks: 0,
    droppedFrames: 0,
    droppedAudioBlocks: 0,
  };
  private pictures: Picture[] = [];
  private sounds: Sound[] = [];
  private current: Picture | null = null;
  private position = 0;
  private part: Buffer = Buffer.alloc(0);
  private live = false;

  statistics(): BridgeStatistics {
    return { ...this.counts, videoQueueDepth: this.pictures.length, audioQueueDepth: this.sounds.length };
  }

  addPicture(picture: Picture): void {
    this.counts.receivedFrames += 1;
    this.pictures.push(picture);
    if (this.pictures.length <= PICTURE_LIMIT) return;
    this.pictures.shift();
    if (this.live) this.counts.droppedFrames += 1;
  }

  /** Cuts interleaved stereo into blocks of one tick; what is left over waits for the next. */
  addSound(at: number, sound: Buffer): void {
    this.counts.receivedAudioBlocks += 1;
    const bytes = this.part.length > 0 ? Buffer.concat([this.part, sound]) : sound;
    const start = at - (this.part.length / TICK_BYTES) * TICK_MS;
    const blocks = Math.floor(bytes.length / TICK_BYTES);
    for (let block = 0; block < blocks; block += 1) {
      const data = bytes.subarray(block * TICK_BYTES, (block + 1) * TICK_BYTES);
      this.sounds.push({ at: start + block * TICK_MS, data });
    }
    this.part = bytes.subarray(blocks * TICK_BYTES);
    const excess = this.sounds.length - SOUND_LIMIT;
    if (excess <= 0) return;
    this.sounds.splice(0, excess);
    if (this.live) this.counts.droppedAudioBlocks += excess;
  }

  isFilled(): boolean {
    return this.pictures.length >= RESERVE && this.sounds.length >= SOUND_RESERVE;
  }

  /** The server takes the stream from now on: both queues go on from the same moment, close to the present. */
  goLive(): void {
    this.live = true;
    this.sounds.splice(0, Math.max(0, this.sounds.length - SOUND_RESERVE));
    const now = this.sounds[0]?.at;
    if (now !== undefined) this.takeDuePictures(now);
  }

  /** What belongs into this tick; null while there is no picture yet. */
  next(): { picture: Buffer; sound: Buffer } | null {
    if (!this.current && this.pictures.length === 0) return null;
    const sound = this.sounds.shift();
    this.position = sound?.at ?? this.position + TICK_MS;
    this.takeDuePictures(this.position);
    this.current ??= this.pictures.shift() ?? null;
    if (!this.current) return null;
    if (this.live && !sound) this.counts.droppedAudioBlocks += 1;
    // a source slower than the stream is repeated by design; only a picture that is overdue is missing
    if (this.live && this.position - this.current.at >= 2 * this.current.durationMs) this.counts.droppedFrames += 1;
    this.counts.frames += 1;
    this.counts.audioBlocks += 1;
    return { picture: this.current.data, sound: sound?.data ?? SILENCE };
  }

  private takeDuePictures(moment: number): void {
    for (;;) {
      const [first] = this.pictures;
      if (!first) return;
      const ahead = first.at - moment;
      if (ahead > TICK_MS / 2 && ahead < SAME_CLOCK_MS) return;
      this.current = first;
      this.pictures.shift();
      if (ahead >= SAME_CLOCK_MS) return;
    }
  }
}
