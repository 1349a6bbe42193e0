import type { VideoJitterBuffer } from './jitter-buffer.ts';

/** A source may be this much faster than the limit and is still shown whole. */
const TOLERATED_RATE = 0.5;
/** How much of a picture's delay the next one is expected to have too. */
const FOLLOWING = 0.1;
/** By how much the next picture comes later for each one that is missing in the buffer, and all further ones do. */
const CORRECTION = 0.08;
const LEARNED = 0.001;

/**
 * Thins a source that is faster than the limit: every second picture of it, or every third. Others than whole steps
 * would follow each other unevenly.
 */
export class Thinning {
  private dueAt = 0;

  constructor(private readonly maxFrameRate: number) {}

  /** How many pictures a second are left of a source. */
  rateOf(sourceRate: number): number {
    return sourceRate / this.stepOf(sourceRate);
  }

  takes(sourceRate: number, now: number): boolean {
    const step = this.stepOf(sourceRate);
    if (step === 1) return true;
    const interval = 1000 / sourceRate;
    const late = now - this.dueAt;
    if (late < -interval / 2) return false;
    // pictures arrive unevenly: the next one is due by what they do on average
    this.dueAt = (late > step * interval ? now : this.dueAt + FOLLOWING * late) + step * interval;
    return true;
  }

  private stepOf(sourceRate: number): number {
    return Math.max(1, Math.ceil((sourceRate - TOLERATED_RATE) / this.maxFrameRate) || 1);
  }
}

/** Takes pictures out of the buffer, each when it is due by the source's rate. */
export class Presentation<Frame> {
  private dueAt = 0;
  /** How much slower the source is than it says. */
  private slowness = 0;

  constructor(private readonly buffer: VideoJitterBuffer<Frame>) {}

  /** Milliseconds until the next picture is due. */
  wait(now: number): number {
    return Math.max(0, this.dueAt - now);
  }

  next(now: number): Frame | undefined {
    if (this.wait(now) > 0) return undefined;
    const held = this.buffer.pop(now);
    if (!held) return undefined;
    const interval = 1000 / this.buffer.frameRate;
    const isInTime = now - this.dueAt < interval / 2;
    // no source keeps its rate by this computer's clock: what is held must neither run out nor over
    const missing = this.buffer.targetFrames() - 1.5 - this.buffer.queue.length;
    this.slowness += LEARNED * missing;
    this.dueAt = (isInTime ? this.dueAt : now) + interval * (1 + this.slowness + CORRECTION * missing);
    return held.frame;
  }
}
