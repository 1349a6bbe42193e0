import { limited } from '../../utils/looseValues.ts';
import { glide, SAMPLE_RATE, samplesOf } from './audioBlocks.ts';

/** A way up or down, in samples. */
interface Fade {
  total: number;
  remaining: number;
}

/** How loud a sound is: the level that it was given, its way in and its way out. */
export class Loudness {
  muted = false;
  /** How much of the sound the last block had, from 0 to 1. */
  presence = 0;
  /** What its last sample was multiplied by. */
  factor = 0;
  /** How long it takes to come in. */
  readonly samplesIn: number;
  private gain = 1;
  private level = 0;
  private readonly fadeIn: Fade;
  private fade: Fade | null = null;

  constructor(secondsIn: number) {
    this.fadeIn = fadeOf(secondsIn);
    this.samplesIn = this.fadeIn.total;
  }

  set({ muted, gain }: { muted?: unknown; gain?: unknown }): void {
    this.muted = muted === true;
    this.gain = limited(gain, 0, 2, 1);
  }

  private get nextLevel(): number {
    return this.muted ? 0 : this.gain;
  }

  get isLeaving(): boolean {
    return this.fade !== null;
  }

  /** From its first sample on it has the level that it was given. */
  begin(): void {
    this.level = this.nextLevel;
  }

  /** Gives a block its loudness; false once the sound has faded out. */
  shape(block: Buffer, samples: number): boolean {
    const values = samplesOf(block);
    const level = this.nextLevel;
    glide(values, this.level, level);
    this.level = level;
    const isIn = 1 - pass(this.fadeIn, samples, (from, to, frames) => glide(values, 1 - from, 1 - to, frames));
    const isStill = this.fade ? pass(this.fade, samples, (...way) => glide(values, ...way)) : 1;
    this.factor = level * isIn * isStill;
    this.presence = level > 0 ? isIn * isStill : 0;
    return isStill > 0;
  }

  /** One that fades already goes the shorter way from where it is. */
  fadeOut(seconds: number): void {
    const next = fadeOf(Math.max(seconds, 1 / SAMPLE_RATE));
    const { total, remaining } = this.fade ?? next;
    if (this.fade && remaining <= next.remaining) return;
    this.fade = { ...next, total: (next.total * total) / remaining };
  }
}

function fadeOf(seconds: number): Fade {
  const total = Math.round(SAMPLE_RATE * seconds);
  return { total, remaining: total };
}

/** Goes on with a fade for a block, and gives what is left of it, from 1 to 0. */
function pass(fade: Fade, samples: number, apply: (from: number, to: number, frames: number) => void): number {
  if (fade.remaining === 0) return 0;
  const frames = Math.min(samples, fade.remaining);
  const from = fade.remaining / fade.total;
  fade.remaining -= frames;
  const to = fade.remaining / fade.total;
  apply(from, to, frames);
  return to;
}
