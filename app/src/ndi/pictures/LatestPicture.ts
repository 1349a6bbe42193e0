import { clockNow } from '../clock.ts';
import { Timing } from '../Timing.ts';
import { letGo } from './heldPictures.ts';

const oneDecimal = (value: number) => Math.round(value * 10) / 10;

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

  get isSent(): boolean {
    return this.sentVersion === this.version;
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
