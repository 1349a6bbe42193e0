import { clockNow } from '../clock.ts';
import { DEFAULT_SEND_PREBUFFER_MS } from '../send-buffer.ts';
import { Timing } from '../Timing.ts';
import type { QueueFigures, ReadyOutput, SenderReport } from './senderMessages.ts';

const RECEIVER_GRACE_MS = 30_000;

/** How pictures and sound of an output get away, as the sender process tells it. */
export class Sending {
  /** The name that receivers see, once the sender has told it. */
  advertisedName: string | null = null;
  /** The sender itself gives pictures straight alpha. */
  nativeUnpremultiply = false;
  receivers = 0;
  queue: QueueFigures = { queueDepth: 0, queuePeak: 0, prebufferMs: DEFAULT_SEND_PREBUFFER_MS };
  /** Pictures on their way to the process. */
  onTheWay = 0;
  sentPictures = 0;
  droppedPictures = 0;
  sentBlocks = 0;
  droppedBlocks = 0;
  lastSentAt: string | null = null;
  /** When a picture last left it, on the engine's clock. */
  leftAt = Number.NEGATIVE_INFINITY;
  pictureWaitMs = 0;
  pictureSendMs = 0;
  readonly soundWait = new Timing();
  readonly soundSend = new Timing();
  private lastReceiverAt = Number.NEGATIVE_INFINITY;

  /** Somebody receives it, or did so until a moment ago. */
  get isWatched(): boolean {
    return this.receivers > 0 || clockNow() - this.lastReceiverAt < RECEIVER_GRACE_MS;
  }

  begin({ advertisedName, nativeUnpremultiply }: ReadyOutput, sourceName: string): void {
    this.advertisedName = advertisedName || sourceName;
    this.nativeUnpremultiply = nativeUnpremultiply === true;
  }

  /** The process is gone; a new one may follow. */
  interrupt(): void {
    this.onTheWay = 0;
    this.receivers = 0;
  }

  end(): void {
    this.interrupt();
    this.advertisedName = null;
  }

  countOnTheWay(pictures: number): void {
    this.onTheWay = pictures;
  }

  /** Nobody sees this picture: others were faster, or in its way. */
  dropPicture(): void {
    this.droppedPictures += 1;
  }

  take(report: SenderReport): void {
    if ('queueDepth' in report) this.takeQueue(report);
    switch (report.type) {
      case 'video-sent':
        this.sentPictures += 1;
        this.lastSentAt = new Date().toISOString();
        this.leftAt = clockNow();
        this.pictureSendMs = report.nativeSendMs;
        break;
      case 'video-dropped':
        this.dropPicture();
        break;
      case 'video-queue-timing':
        this.pictureWaitMs = report.queueWaitMs;
        break;
      case 'audio-sent':
        this.sentBlocks += 1;
        this.soundSend.take(report.nativeSendMs);
        break;
      case 'audio-dropped':
        this.droppedBlocks += 1;
        break;
      case 'audio-queue-timing':
        this.soundWait.take(report.queueWaitMs);
        break;
      case 'connections':
        this.receivers = report.count;
        if (report.count > 0) this.lastReceiverAt = clockNow();
        break;
      case 'sourcename':
        this.advertisedName = report.name || this.advertisedName;
    }
  }

  private takeQueue({ queueDepth, queuePeak, prebufferMs }: QueueFigures): void {
    this.queue = { queueDepth, queuePeak: Math.max(this.queue.queuePeak, queuePeak), prebufferMs };
  }

  nextSecond(): void {
    this.soundWait.nextSecond();
    this.soundSend.nextSecond();
  }
}
