import type { Attached } from '../browser/Browser.ts';
import { sizeOfJpeg } from './sizeOfJpeg.ts';

/** What tells that a document has painted something, or that nothing more is to come of it. */
const PAINTED = ['firstPaint', 'networkIdle'];
/** A busy browser tells of pictures so late; what seems older comes from a clock that was set back. */
const LATEST_MS = 10_000;
/** A browser that takes no longer for a picture needs no rest. */
const QUICK_MS = 1000 / 30;
const LONGEST_REST_MS = 250;
/** With so many that nobody has acknowledged, the browser leaves out what comes next. */
const MOST_AT_ONCE = 3;
const STILL_MS = 1000;

/**
 * Pictures of a page as it changes. A document that has painted nothing yet is white, and gives none; nor do the
 * browser's own words about a failure.
 */
export class PagePictures {
  /** The one in the frame, and the last one that has painted something. */
  private document: string | undefined;
  private painted: string | undefined;
  /** The document that is filmed, and when the newest picture of it was taken. */
  private filmed = { document: '', at: 0 };
  /** Of the JPEGs; 0 while nobody wants them. */
  private quality = 0;
  private unacknowledged = 0;
  /** The newest acknowledgement is sent then. */
  private restsUntil = 0;
  /** What the browser has left out may be how the page looks now. */
  private hasGap = false;
  private still: NodeJS.Timeout | undefined;

  constructor(
    private readonly page: Attached,
    size: { width: number; height: number },
    take: (jpeg: Buffer) => void,
  ) {
    const { session, targetId } = page;
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id === targetId) this.document = frame.unreachableUrl ? undefined : frame.loaderId;
    });
    session.on('Page.lifecycleEvent', ({ loaderId, name }) => {
      if (!PAINTED.includes(name) || loaderId !== this.document || loaderId === this.painted) return;
      this.painted = loaderId;
      this.beginAgain();
    });
    session.on('Page.screencastFrame', ({ data, sessionId, metadata }) => {
      const takenAt = 1000 * metadata.timestamp!;
      this.acknowledge(sessionId, Date.now() - takenAt);
      if (!this.isNews(takenAt)) return;
      const picture = Buffer.from(data, 'base64');
      const { width, height } = sizeOfJpeg(picture) ?? {};
      // a busy browser begins with the size that its window had first
      if (width === size.width && height === size.height) take(picture);
    });
  }

  async send(quality: number): Promise<void> {
    this.quality = quality;
    await this.begin();
  }

  /**
   * Where a picture takes long, its browser rests for as long before the next one: it would take the memory and the
   * processors from the outputs' own pages.
   */
  private acknowledge(sessionId: number, tookMs: number): void {
    const rest = tookMs > QUICK_MS ? Math.min(tookMs, LONGEST_REST_MS) : 0;
    const now = performance.now();
    this.restsUntil = Math.max(now, this.restsUntil + rest);
    this.unacknowledged += 1;
    if (this.unacknowledged >= MOST_AT_ONCE) this.hasGap = true;
    clearTimeout(this.still);
    setTimeout(() => {
      this.unacknowledged -= 1;
      this.page.session.tell('Page.screencastFrameAck', { sessionId });
      if (this.unacknowledged === 0 && this.hasGap) this.still = setTimeout(() => this.beginAgain(), STILL_MS).unref();
    }, this.restsUntil - now).unref();
  }

  private beginAgain(): void {
    this.begin().catch(() => {}); // it was closed meanwhile
  }

  /** Only a new start shows a page that stands still. */
  private async begin(): Promise<void> {
    const { session } = this.page;
    this.hasGap = false;
    await session.send('Page.stopScreencast');
    this.filmed = { document: this.painted ?? '', at: Date.now() };
    if (this.quality) await session.send('Page.startScreencast', { format: 'jpeg', quality: this.quality });
  }

  /** They are made side by side: an older one may be ready last. */
  private isNews(takenAt: number): boolean {
    const { document, at } = this.filmed;
    if (document !== this.document || (takenAt < at && takenAt > at - LATEST_MS)) return false;
    this.filmed.at = takenAt;
    return true;
  }
}
