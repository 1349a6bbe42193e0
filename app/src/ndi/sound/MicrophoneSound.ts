import { AUDIO_EDGE_FADE_SAMPLES, BLOCK_SAMPLES, CHANNELS, SAMPLE_RATE } from './audioBlocks.ts';

const MAX_FRAMES = 25 * BLOCK_SAMPLES;
/** So late it is behind for another reason than its clock: it goes on from what is new. */
const LEFT_BEHIND = BLOCK_SAMPLES / 2;
/** Within 5 ms the sound stays as it is, sample for sample. */
const IN_TIME = 0.005 * SAMPLE_RATE;
/** The rest is made up for within half a minute, and never faster than anybody hears. */
const CATCH_UP = 15 * SAMPLE_RATE;
const MAX_CHANGE = 0.005;
/** Single packets come early or late: what counts is their mean over five seconds. */
const CALM = 1 / 25;

/**
 * What a microphone has said and nobody has heard yet: stereo frames at 48 kHz. Its sound card has a clock of its own,
 * so it is played a little faster or slower, by how late it is.
 */
export class MicrophoneSound {
  frames = 0;
  private packets: Float32Array[] = [];
  private cameAt = 0;
  /** The frame before the first one, and how far from that one on the next sample lies. */
  private before = new Float32Array(CHANNELS);
  private part = 0;
  private late = 0;

  /** Tells how many whole blocks were lost: a page that sends faster than sound plays loses the oldest. */
  add(packet: Float32Array, now: number): number {
    this.packets.push(packet);
    this.frames += packet.length / CHANNELS;
    this.cameAt = now;
    const lost = Math.ceil(Math.max(0, this.frames - MAX_FRAMES) / BLOCK_SAMPLES);
    if (lost) this.drop(lost * BLOCK_SAMPLES);
    return lost;
  }

  hasBlock(): boolean {
    const end = this.part + BLOCK_SAMPLES * this.pace();
    return this.frames >= end + (Number.isInteger(end) ? 0 : 2);
  }

  /**
   * Begins with what is new: sound that came these frames ago. All microphones are as late, or a voice that two of them
   * hear would come twice.
   */
  goOn(inHand: number, due: number): void {
    this.late = 0;
    this.part = 0;
    this.drop(Math.max(0, Math.min(this.behind(inHand, due), this.frames - BLOCK_SAMPLES)));
  }

  /**
   * After so long a silence nobody hears the rest: a page that only hung brings enough along by itself, and with one that
   * was loaded again the old and the new would click where they meet.
   */
  forgetOld(inHand: number, due: number): void {
    if (((due - this.cameAt) * SAMPLE_RATE) / 1000 >= inHand) this.drop(this.frames);
  }

  /** The next block for the moment when it is due. */
  take(inHand: number, due: number): Float32Array {
    const behind = this.behind(inHand, due);
    const left = behind > LEFT_BEHIND ? this.read(1) : null;
    if (left) this.goOn(inHand, due);
    const pace = this.pace();
    if (!left) this.late += (behind - this.late) * CALM;
    const block = this.read(pace);
    const end = this.part + BLOCK_SAMPLES * pace;
    this.drop(Math.floor(end));
    this.part = end % 1;
    return left ? crossfade(left, block) : block;
  }

  /** How many frames later it is heard than it should be; less than none when it is early. */
  private behind(inHand: number, due: number): number {
    return this.frames + Math.round(((due - this.cameAt) * SAMPLE_RATE) / 1000) - inHand;
  }

  private pace(): number {
    const off = Math.sign(this.late) * Math.max(0, Math.abs(this.late) - IN_TIME);
    return 1 + Math.min(MAX_CHANGE, Math.max(-MAX_CHANGE, off / CATCH_UP));
  }

  /** A block at this pace, through the two frames on either side of each sample. */
  private read(pace: number): Float32Array {
    const near = this.first(Math.ceil(this.part + BLOCK_SAMPLES * pace) + 2);
    const block = new Float32Array(BLOCK_SAMPLES * CHANNELS);
    const first = this.part;
    for (let frame = 0; frame < block.length / 2; frame += 1) {
      const position = first + frame * pace;
      const from = Math.floor(position);
      block[frame * 2] = between(near, from * 2, position - from);
      block[frame * 2 + 1] = between(near, from * 2 + 1, position - from);
    }
    return block;
  }

  /** The frame before and so many after it; beyond the end there is silence. */
  private first(frames: number): Float32Array {
    const joined = new Float32Array((frames + 1) * CHANNELS);
    joined.set(this.before);
    let at = CHANNELS;
    for (const packet of this.packets) {
      joined.set(packet.subarray(0, joined.length - at), at);
      at += packet.length;
      if (at >= joined.length) break;
    }
    return joined;
  }

  private drop(frames: number): void {
    let left = Math.min(frames, this.frames);
    if (left === 0) return;
    this.frames -= left;
    for (;;) {
      const packet = this.packets[0]!;
      const length = packet.length / CHANNELS;
      if (length > left) {
        if (left > 0) this.before = packet.slice((left - 1) * CHANNELS, left * CHANNELS);
        this.packets[0] = packet.subarray(left * CHANNELS);
        return;
      }
      this.before = packet.slice(-CHANNELS);
      this.packets.shift();
      left -= length;
      if (left === 0) return;
    }
  }
}

/** Between the second and the third of four samples of one channel, on a curve through all of them. */
function between(near: Float32Array, at: number, part: number): number {
  const a = near[at]!;
  const b = near[at + 2]!;
  const c = near[at + 4]!;
  const d = near[at + 6]!;
  return b + 0.5 * part * (c - a + part * (2 * a - 5 * b + 4 * c - d + part * (3 * (b - c) + d - a)));
}

function crossfade(old: Float32Array, next: Float32Array): Float32Array {
  for (let index = 0; index < AUDIO_EDGE_FADE_SAMPLES * CHANNELS; index += 1) {
    const share = Math.floor(index / CHANNELS) / AUDIO_EDGE_FADE_SAMPLES;
    next[index] = next[index]! * share + old[index]! * (1 - share);
  }
  return next;
}
