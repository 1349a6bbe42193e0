import { clockNow } from '../clock.ts';
import { Timing } from '../Timing.ts';
import { letGo } from './heldPictures.ts';

const oneDecimal = (value: number) => Math.round(value * 10) / 10;

/** All bytes are like the first eight, and those are zero. */
const isEmpty = (frame: Buffer) =>
  frame.readBigUInt64LE(0) === 0n && frame.subarray(8).equals(frame.subarray(0, frame.length - 8));

/** What an output's page painted last, and what it costs to take that over. */
export class LatestPicture {
  /** Premultiplied BGRA as painted: replaced by every paint, never written into. */
  frame: Buffer = Buffer.alloc(0);
  isThere = false;
  /** Counts the pictures. */
  version = 0;
  paintedAt = 0;
  /** The same for people. */
  lastFrameAt: string | null = null;
  readonly work = new Timing();
  /** Smoothed. */
  workMs = 0;
  private sentVersion = 0;
  private standsUntil = 0;

  get isSent(): boolean {
    return this.sentVersion === this.version;
  }

  /** For a page that is loaded anew: until it shows again what is on air, viewers go on seeing that. */
  stand(): void {
    if (this.isThere) this.standsUntil = Number.POSITIVE_INFINITY;
  }

  /** Changes nothing once there was a newer one: what is taken out then goes at once. */
  standAtMost(milliseconds: number): void {
    this.standsUntil = Math.min(this.standsUntil, clockNow() + milliseconds);
  }

  /** An empty one, while the one before stands. */
  isTooEarly(frame: Buffer): boolean {
    if (clockNow() >= this.standsUntil) return false;
    if (isEmpty(frame)) return true;
    this.standsUntil = 0;
    return false;
  }

  replace(frame: Buffer): void {
    letGo(this.frame);
    this.frame = frame;
    this.isThere = true;
    this.version += 1;
    this.paintedAt = clockNow();
    this.lastFrameAt = new Date().toISOString();
  }

  /** It belongs to a show that is over. */
  forget(): void {
    letGo(this.frame);
    this.frame = Buffer.alloc(0);
    this.isThere = false;
  }

  /** It goes out; what is returned takes that back. */
  markSent(): () => void {
    const before = this.sentVersion;
    this.sentVersion = this.version;
    return () => {
      this.sentVersion = before;
    };
  }

  tookOver(milliseconds: number): void {
    this.work.take(oneDecimal(milliseconds));
    this.workMs = oneDecimal(this.workMs ? 0.8 * this.workMs + 0.2 * milliseconds : milliseconds);
  }
}
