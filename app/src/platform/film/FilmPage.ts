import { setTimeout as pause } from 'node:timers/promises';
import { type Attached, Browser } from '../browser/Browser.ts';
import { PageContent } from '../browser/PageContent.ts';
import { behindProxy, type MayConnect, openGuestProxy } from '../guest/GuestProxy.ts';
import { openPainter } from '../painter/openPainter.ts';
import { PAINTER_SWITCHES } from '../painter/PainterBrowser.ts';
import { filmPainter } from './filmPainter.ts';

export interface FilmPageOptions {
  /** Keeps its browser apart from others of this computer. */
  name: string;
  /** Where the pages come from that it shows. */
  origin: string;
  width: number;
  height: number;
  /** Points of a picture for each of the page, in both directions. */
  scale: number;
  /** Screenshots take five times as long, and show everything. */
  by: 'painter' | 'screenshots';
  /** Runs in every document before its own scripts. */
  inside: string;
  switches: string[];
  /** Where its pages may get anything from; without it from everywhere. */
  mayConnect?: MayConnect | undefined;
}

const PAINT_AGAIN_MS = 300;

/** A page in a browser of its own, and pictures of it whenever somebody asks. */
export class FilmPage {
  /** Pictures of other servers never reach the painter. */
  missesPictures = false;
  private readonly content: PageContent;

  static async open(options: FilmPageOptions): Promise<FilmPage> {
    const proxy = options.mayConnect && (await openGuestProxy(options.mayConnect));
    const way = proxy ? behindProxy(proxy.port) : [];
    const switches = [...PAINTER_SWITCHES, '--mute-audio', ...way, ...options.switches];
    const browser = await Browser.launch({ desktop: options.name, headless: true, isForViewers: true, switches });
    browser.once('exit', () => proxy?.close());
    try {
      await browser.session.send('Browser.grantPermissions', { permissions: [] });
      await browser.session.send('Browser.setDownloadBehavior', { behavior: 'deny' });
      const { width, height } = options;
      const page = await browser.openPage({ url: 'about:blank', newWindow: true, width, height });
      return new FilmPage(page, options, await openFrame(page, options));
    } catch (error) {
      await browser.close();
      throw error;
    }
  }

  private constructor(
    private readonly page: Attached,
    private readonly options: FilmPageOptions,
    frameId: string,
  ) {
    this.content = new PageContent(page, frameId, () => {});
    const { session } = page;
    session.on('Runtime.bindingCalled', () => {
      this.missesPictures = true;
    });
    session.on('Page.javascriptDialogOpening', () => session.tell('Page.handleJavaScriptDialog', { accept: false }));
    // of a process that ended no answer would ever come
    session.once('Inspector.targetCrashed', () => void this.close());
    session.tell('Inspector.enable');
  }

  load(url: string): Promise<void> {
    return this.content.load(url);
  }

  run(script: string): Promise<unknown> {
    return this.content.run(script);
  }

  /** Whether the browser's animations move by themselves, in all frames. */
  async setMoving(isMoving: boolean): Promise<void> {
    await this.page.session.send('Animation.enable');
    await this.page.session.send('Animation.setPlaybackRate', { playbackRate: isMoving ? 1 : 0 });
  }

  /**
   * A PNG of what is seen now; nothing when that is what the last one shows. Of a still page only what was painted
   * already is looked at.
   */
  async takePicture(isStill = false): Promise<Buffer | undefined> {
    const picture = await (this.options.by === 'painter' ? this.paint(isStill) : this.shoot());
    return picture ? Buffer.from(picture, 'base64') : undefined;
  }

  async close(): Promise<void> {
    this.content.end();
    await this.page.browser.close();
  }

  /** A graphics process that ended takes the picture along, and is there again a moment later. */
  private async paint(isStill: boolean, triesLeft = 5): Promise<string | undefined> {
    const order = { expression: `painter.take(${isStill})`, awaitPromise: true, returnByValue: true };
    const { result, exceptionDetails } = await this.page.session.send('Runtime.evaluate', order);
    if (!exceptionDetails) return result.value ?? undefined;
    if (triesLeft === 0) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    await pause(PAINT_AGAIN_MS);
    return this.paint(isStill, triesLeft - 1);
  }

  private async shoot(): Promise<string> {
    const { width, height } = this.options;
    const clip = { x: 0, y: 0, width, height, scale: 1 };
    const { data } = await this.page.session.send('Page.captureScreenshot', { clip, optimizeForSpeed: true });
    return data;
  }
}

/** The frame of the page that the film shows: inside a painter page, or the page itself. */
async function openFrame({ session, targetId }: Attached, options: FilmPageOptions): Promise<string> {
  const { origin, width, height, scale, by, inside } = options;
  await session.send('Page.addScriptToEvaluateOnNewDocument', { source: inside });
  if (by === 'painter') {
    const painter = filmPainter(width, height, scale);
    const frameId = await openPainter(session, { origin, painter, width, height, scale });
    if (!frameId) throw new CannotPaintError();
    return frameId;
  }
  await Promise.all([
    session.send('Page.enable'),
    session.send('Runtime.enable'),
    session.send('Page.setLifecycleEventsEnabled', { enabled: true }),
    session.send('Emulation.setDeviceMetricsOverride', { width, height, deviceScaleFactor: scale, mobile: false }),
    session.send('Emulation.setDefaultBackgroundColorOverride', { color: { r: 0, g: 0, b: 0, a: 0 } }),
  ]);
  return targetId;
}

/** The browser is too old for the painter. */
export class CannotPaintError extends Error {}
