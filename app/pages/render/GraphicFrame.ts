import {
  type Aired,
  type GraphicData,
  type GraphicPage,
  type OgrafGraphic,
  type Placement,
  succeeded,
} from '../../shared/graphicPage.ts';
import { tidyUp } from '../shared/tidyUp.ts';
import { bringLettersFirst } from './formerGraphics.ts';
import { Patience } from './Patience.ts';

const DISPOSE_MS = 1000;

/**
 * One appearance of a graphic: its own page in a frame that covers the whole picture. It is loaded, played and taken
 * out once each, because to play it again would be its next step, or its end.
 */
export class GraphicFrame {
  private readonly frame = document.createElement('iframe');
  private readonly loaded: Promise<OgrafGraphic>;
  /** Settles when the graphic has what it was told last. */
  private ready: Promise<unknown>;
  private told: string;
  private readonly patience: Patience;
  private readonly isFilmed: boolean;
  isSeen = false;

  /**
   * The first of the addresses whose page offers a graphic shows it. Nothing is seen of it before it is played.
   * The patience, in milliseconds, is for getting ready and for leaving. In a film it has no end, and the frame stays:
   * some graphics say that they are gone when they have only begun to leave.
   */
  constructor(layer: HTMLElement, addresses: string[], data: GraphicData, patience: number | 'film') {
    this.isFilmed = patience === 'film';
    this.patience = new Patience(patience === 'film' ? null : patience);
    this.frame.allow = 'autoplay';
    this.frame.className = 'waiting';
    this.told = JSON.stringify(data);
    this.loaded = this.patience.waitFor(this.open(addresses, data), 'it was not ready in time');
    this.ready = this.loaded;
    layer.append(this.frame);
  }

  whenReady(): Promise<unknown> {
    return this.ready;
  }

  /** Its texts can be measured then, too. */
  async whenStable(): Promise<void> {
    await this.ready;
    await this.frame.contentDocument?.fonts.ready;
  }

  /** Gives the graphic its whole data, unless it has just these. */
  async update(data: GraphicData): Promise<void> {
    const text = JSON.stringify(data);
    if (text === this.told) return;
    this.told = text;
    const taken = this.loaded.then(async (graphic) => {
      await bringLettersFirst(graphic, data);
      return text === this.told ? graphic.updateAction({ data }) : undefined;
    });
    this.ready = this.patience.waitFor(taken, 'it did not take its data in time').then(succeeded);
    await this.ready;
  }

  /** Plays the graphic once it is ready and the row's former one has left. One that viewers know already just stands. */
  async play(free: Promise<void>, aired: () => Aired, isKnown: boolean): Promise<void> {
    const graphic = await this.loaded;
    if (graphic.aired && !this.isFilmed) graphic.aired = aired;
    await free;
    await this.ready;
    if (!this.frame.isConnected) return;
    this.isSeen = true;
    this.frame.className = '';
    try {
      // one that doesn't ask how long it has been on air may only move on from its beginning
      succeeded(await graphic.playAction({ skipAnimation: isKnown && graphic.aired !== undefined }));
    } catch (error) {
      // The graphic stands: only its way in was cut short, by a change.
      if ((error as Error).name !== 'AbortError') throw error;
    }
  }

  /** Takes the graphic out in its own way, and then the frame. One that was never seen goes at once. */
  async leave(): Promise<void> {
    try {
      if (!this.isSeen) return;
      const stopped = this.loaded.then((graphic) => graphic.stopAction({}));
      succeeded(await this.patience.waitFor(stopped, 'it did not end by itself'));
    } finally {
      if (!this.isFilmed) await this.remove();
    }
  }

  async remove(): Promise<void> {
    this.patience.end();
    this.frame.className = 'waiting';
    try {
      // A page that didn't load can't be looked into.
      const graphic = (this.frame.contentWindow as GraphicPage | null)?.ografComponent;
      if (graphic) succeeded(await new Patience(DISPOSE_MS).waitFor(graphic.dispose({}), 'it did not clean up'));
    } catch (error) {
      console.warn('[Render] A graphic that is gone:', error);
    }
    this.frame.remove();
    tidyUp();
  }

  /** What went on air later lies in front, also when a page that was loaded again gets to know it first. */
  lieAt(since: number): void {
    this.frame.style.zIndex = String(Math.round((since - performance.timeOrigin) / 10));
  }

  /** For graphics that can't place themselves. */
  moveTo({ x, y, origin }: Placement): void {
    const across = origin.endsWith('right') ? -x : x;
    const down = origin.startsWith('bottom') ? -y : y;
    this.frame.style.translate = `${across}px ${down}px`;
  }

  private async open(addresses: string[], data: GraphicData): Promise<OgrafGraphic> {
    for (const address of addresses) {
      const opened = new Promise((done) => this.frame.addEventListener('load', done, { once: true }));
      this.frame.src = address;
      await opened;
      const graphic = await load(this.frame.contentWindow as GraphicPage, data);
      if (graphic) return graphic;
    }
    throw new Error('its page offers no graphic');
  }
}

async function load(page: GraphicPage, data: GraphicData): Promise<OgrafGraphic | undefined> {
  if (page.initializeOgraf) {
    succeeded(await page.initializeOgraf({ data }));
    return page.ografComponent;
  }
  succeeded(await page.ografReady);
  const graphic = page.ografComponent;
  if (graphic) await bringLettersFirst(graphic, data);
  succeeded(await graphic?.updateAction({ data }));
  return graphic;
}
