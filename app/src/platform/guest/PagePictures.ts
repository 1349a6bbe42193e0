import type { Attached } from '../browser/Browser.ts';
import { sizeOfJpeg } from './sizeOfJpeg.ts';

/** What tells that a document has painted something, or that nothing more is to come of it. */
const PAINTED = ['firstPaint', 'networkIdle'];
/** A busy browser tells of pictures so late; what seems older comes from a clock that was set back. */
const LATEST_MS = 10_000;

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
      this.begin().catch(() => {}); // it was closed meanwhile
    });
    session.on('Page.screencastFrame', ({ data, sessionId, metadata }) => {
      session.tell('Page.screencastFrameAck', { sessionId });
      if (!this.isNews(1000 * metadata.timestamp!)) return;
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

  /** Only a new start shows a page that stands still. */
  private async begin(): Promise<void> {
    const { session } = this.page;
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
