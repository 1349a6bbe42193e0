import { EventEmitter } from 'node:events';
import type { Attached } from '../browser/Browser.ts';
import type { DevToolsSession } from '../browser/DevTools.ts';
import { PageContent } from '../browser/PageContent.ts';
import type { Bitmap, PaintedPage, PaintedPageEvents, PaintedPageOptions } from '../DesktopPlatform.ts';
import { FrameFile } from './FrameFile.ts';
import { openPainter } from './openPainter.ts';
import type { PainterBrowser } from './PainterBrowser.ts';
import { painterPage } from './painterPage.ts';

/** `wanted` counts the captures that had been asked for when the picture was taken. */
type WorkerNote = { token: string } | { slot: number; wanted: number } | { failure: string };

const LOAD_MS = 30_000;
const ASK_MS = 2000;
/** Ten seconds without a picture. `PainterBrowser` gives up a browser in which no page paints: let it wait longer. */
const SILENT_ASKS = 5;

/** A page inside the painter page, and the pictures that come out of it. */
export class HiddenPage extends EventEmitter<PaintedPageEvents> implements PaintedPage {
  destroyed = false;
  pid: number | undefined;
  private readonly painter: PainterBrowser;
  private readonly options: PaintedPageOptions;
  private page: Attached | undefined;
  private content: PageContent | undefined;
  private frames: Promise<FrameFile> | undefined;
  private painterUrl = '';
  private fps: number;
  private audible = false;
  private taking: Promise<void> = Promise.resolve();
  /** Ends whatever still waits for the page: of one that crashed, no answer would ever come. */
  private giveUp: (reason: Error) => void = () => {};
  private readonly givenUp = new Promise<never>((_, reject) => {
    this.giveUp = reject;
  });
  private watch?: NodeJS.Timeout;
  /** How often the page was asked for a picture since the last one came. */
  private asks = 0;
  private captures: { number: number; resolve(bitmap: Bitmap): void; reject(error: Error): void }[] = [];
  private askedCaptures = 0;

  constructor(painter: PainterBrowser, options: PaintedPageOptions) {
    super();
    this.painter = painter;
    this.options = options;
    this.fps = options.fps;
    this.givenUp.catch(() => {});
  }

  get url(): string {
    return this.content?.url ?? '';
  }

  async load(url: string): Promise<void> {
    const late = setTimeout(() => this.giveUp(new Error('The page did not load in 30 seconds')), LOAD_MS).unref();
    await Promise.race([this.show(url), this.givenUp]).finally(() => clearTimeout(late));
  }

  async run(script: string): Promise<unknown> {
    if (!this.content) throw new Error('No page has been loaded');
    return this.content.run(script);
  }

  async capture(): Promise<Bitmap> {
    const number = ++this.askedCaptures;
    const painted = new Promise<Bitmap>((resolve, reject) => this.captures.push({ number, resolve, reject }));
    this.tell(`painter.capture(${number})`);
    return painted;
  }

  setFps(fps: number): void {
    this.fps = fps;
    this.tell(`painter.setFps(${fps})`);
  }

  setAudible(audible: boolean): void {
    this.audible = audible;
    if (this.painterUrl) this.painter.setAudible(this.painterUrl, audible).catch(() => {});
  }

  destroy(): void {
    if (this.destroyed) return;
    this.destroyed = true;
    this.painter.pages.delete(this);
    this.giveUp(new Error('The page was closed'));
    this.content?.end();
    clearInterval(this.watch);
    this.close();
    this.frames?.then((file) => file.close()).catch(() => {});
    this.endCaptures(new Error('The page was closed'));
    this.emit('closed');
  }

  private async show(url: string): Promise<void> {
    if (!this.content) {
      this.content = await this.open(new URL(url).origin);
      if (this.destroyed) return this.content.end();
      this.watch = setInterval(() => this.askForPicture(), ASK_MS).unref();
    }
    await this.content.load(url);
    if (this.page) this.pid = await this.page.browser.findPagePid(this.page.session).catch(() => undefined);
  }

  /** A page may stop painting without a word. One that lives has a picture whenever it is asked, also of what stands still. */
  private askForPicture(): void {
    this.asks += 1;
    if (this.asks > SILENT_ASKS) this.fail(new Error('it painted nothing for ten seconds'));
    else this.tell(`painter.capture(${this.askedCaptures})`);
  }

  /** The painter page takes the origin of what it paints: the browser draws nothing of another one. */
  private async open(origin: string): Promise<PageContent> {
    const { width, height, cameraOrigins = [] } = this.options;
    this.painter.pages.add(this);
    const page = await this.painter.openPage(width, height);
    this.page = page;
    if (this.destroyed) this.close();
    const { browser, session } = page;
    session.once('detached', () => this.fail(new Error('the browser ended')));
    session.once('Inspector.targetCrashed', () => this.giveUp(new Error('The process of the page ended')));
    session.tell('Inspector.enable');
    for (const camera of cameraOrigins) {
      await browser.session.send('Browser.grantPermissions', { origin: camera, permissions: ['videoCapture'] });
    }
    // The painter's own worker comes first; what the page starts later only has to run.
    session.once('Target.attachedToTarget', ({ sessionId }) => this.hear(browser.devTools.session(sessionId)));
    session.on('Target.attachedToTarget', ({ sessionId }) =>
      browser.devTools.session(sessionId).tell('Runtime.runIfWaitingForDebugger'),
    );
    session.on('Runtime.bindingCalled', ({ payload }) => this.emit('picture-missing', payload));
    await session.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true });
    const painter = painterPage(width, height, this.fps);
    const frameId = await openPainter(session, { origin, painter, width, height }, async (url) => {
      this.painterUrl = url;
      await this.painter.setAudible(url, this.audible);
    });
    if (!frameId) throw new Error('The installed browser is too old to paint the outputs. Please update it.');
    return new PageContent(page, frameId, (event, ...values) => this.emit(event, ...(values as never)));
  }

  private hear(worker: DevToolsSession): void {
    worker.on('Runtime.bindingCalled', ({ payload }) => this.takeNote(JSON.parse(payload)));
    worker.tell('Runtime.enable');
    worker.tell('Runtime.addBinding', { name: 'painted' });
  }

  private takeNote(note: WorkerNote): void {
    const { width, height } = this.options;
    if ('failure' in note) this.fail(new Error(note.failure));
    else if ('token' in note) {
      this.frames = FrameFile.find(this.page!.browser.profile, note.token, width * height * 4);
      this.frames.catch((error: Error) => this.fail(error));
    } else {
      // one after another, so that pictures keep their order
      this.taking = this.taking.then(() => this.takePicture(note)).catch((error: Error) => this.fail(error));
    }
  }

  private async takePicture({ slot, wanted }: { slot: number; wanted: number }): Promise<void> {
    const { width, height } = this.options;
    const frames = await this.frames;
    const bgra = await frames?.take(slot);
    if (!frames || !bgra || this.destroyed) return;
    this.asks = 0;
    this.painter.painted();
    // whoever has asked since wants to see what has changed since
    const captures = this.captures.filter(({ number }) => number <= wanted);
    this.captures = this.captures.filter(({ number }) => number > wanted);
    for (const { resolve } of captures) resolve({ width, height, bgra });
    const giveBack = captures.length > 0 ? undefined : () => frames.reuse(bgra);
    this.emit('paint', { width, height, bgra, giveBack });
  }

  private close(): void {
    this.page?.browser.session.tell('Target.closeTarget', { targetId: this.page.targetId });
  }

  private fail(error: Error): void {
    clearInterval(this.watch);
    this.giveUp(error);
    this.endCaptures(error);
    if (!this.destroyed) this.emit('gone', { reason: error.message });
  }

  private endCaptures(reason: Error): void {
    for (const { reject } of this.captures.splice(0)) reject(reason);
  }

  private tell(expression: string): void {
    this.page?.session.tell('Runtime.evaluate', { expression });
  }
}
