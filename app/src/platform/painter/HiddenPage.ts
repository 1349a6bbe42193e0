import { randomUUID } from 'node:crypto';
import { EventEmitter, once } from 'node:events';
import type { Protocol } from 'devtools-protocol';
import type { Attached } from '../browser/Browser.ts';
import type { DevToolsSession } from '../browser/DevTools.ts';
import { PageContent } from '../browser/PageContent.ts';
import type { Bitmap, PaintedPage, PaintedPageEvents, PaintedPageOptions } from '../DesktopPlatform.ts';
import { FrameFile } from './FrameFile.ts';
import type { PainterBrowser } from './PainterBrowser.ts';
import { insidePaintedPage, painterPage } from './pageScripts.ts';

type WorkerNote = { token: string } | { slot: number; wanted: boolean };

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
  private captures: { resolve(bitmap: Bitmap): void; reject(error: Error): void }[] = [];

  constructor(painter: PainterBrowser, options: PaintedPageOptions) {
    super();
    this.painter = painter;
    this.options = options;
    this.fps = options.fps;
  }

  get url(): string {
    return this.content?.url ?? '';
  }

  async load(url: string): Promise<void> {
    this.content ??= await this.open(new URL(url).origin);
    await this.content.load(url);
    if (this.page) this.pid = await this.page.browser.findPagePid(this.page.session).catch(() => undefined);
  }

  async run(script: string): Promise<unknown> {
    if (!this.content) throw new Error('No page has been loaded');
    return this.content.run(script);
  }

  async capture(): Promise<Bitmap> {
    const painted = new Promise<Bitmap>((resolve, reject) => this.captures.push({ resolve, reject }));
    this.tell('painter.capture()');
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
    this.content?.end();
    this.page?.browser.session.tell('Target.closeTarget', { targetId: this.page.targetId });
    this.frames?.then((file) => file.close()).catch(() => {});
    for (const { reject } of this.captures.splice(0)) reject(new Error('The page was closed'));
    this.emit('closed');
  }

  /** The painter page takes the origin of what it paints: the browser draws nothing of another one. */
  private async open(origin: string): Promise<PageContent> {
    const { width, height, cameraOrigins = [] } = this.options;
    const page = await this.painter.openPage(width, height);
    this.page = page;
    const { browser, session } = page;
    session.once('detached', () => this.lost());
    for (const camera of cameraOrigins) {
      await browser.session.send('Browser.grantPermissions', { origin: camera, permissions: ['videoCapture'] });
    }
    // The painter's own worker comes first; what the page starts later only has to run.
    session.once('Target.attachedToTarget', ({ sessionId }) => this.hear(browser.devTools.session(sessionId)));
    session.on('Target.attachedToTarget', ({ sessionId }) =>
      browser.devTools.session(sessionId).tell('Runtime.runIfWaitingForDebugger'),
    );
    session.on('Runtime.bindingCalled', ({ payload }) => this.emit('picture-missing', payload));
    await Promise.all([
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Page.setLifecycleEventsEnabled', { enabled: true }),
      session.send('Runtime.addBinding', { name: 'pictureMissing' }),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: insidePaintedPage }),
      session.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }),
      // The browser takes some windows for hidden, and a hidden page paints nothing.
      session.send('Emulation.setFocusEmulationEnabled', { enabled: true }),
      session.send('Emulation.setDeviceMetricsOverride', { width, height, deviceScaleFactor: 1, mobile: false }),
    ]);
    await this.showPainter(session, `${origin}/painter/${randomUUID()}`);
    const framed = once(session, 'Page.frameAttached') as Promise<[Protocol.Page.FrameAttachedEvent]>;
    const { result } = await session.send('Runtime.evaluate', { expression: 'painter.open()' });
    if (!result.value) throw new Error('The installed browser is too old to paint the outputs. Please update it.');
    const [{ frameId }] = await framed;
    return new PageContent(page, frameId, (event, ...values) => this.emit(event, ...(values as never)));
  }

  private async showPainter(session: DevToolsSession, url: string): Promise<void> {
    const { width, height } = this.options;
    const body = Buffer.from(painterPage(width, height, this.fps)).toString('base64');
    session.once('Fetch.requestPaused', ({ requestId }) => {
      const responseHeaders = [{ name: 'Content-Type', value: 'text/html; charset=utf-8' }];
      session.tell('Fetch.fulfillRequest', { requestId, responseCode: 200, responseHeaders, body });
    });
    await session.send('Fetch.enable', { patterns: [{ urlPattern: url }] });
    const loaded = once(session, 'Page.loadEventFired');
    await session.send('Page.navigate', { url });
    await loaded;
    this.painterUrl = url;
    await this.painter.setAudible(url, this.audible);
    await session.send('Fetch.disable');
  }

  private hear(worker: DevToolsSession): void {
    worker.on('Runtime.bindingCalled', ({ payload }) => this.takeNote(JSON.parse(payload)));
    worker.tell('Runtime.enable');
    worker.tell('Runtime.addBinding', { name: 'painted' });
  }

  private takeNote(note: WorkerNote): void {
    const { width, height } = this.options;
    if ('token' in note) {
      this.frames = FrameFile.find(this.page!.browser.profile, note.token, width * height * 4);
      this.frames.catch((error: Error) => this.emit('gone', { reason: error.message }));
      return;
    }
    // One after another, so that pictures keep their order; what fails belongs to a page that was closed.
    this.taking = this.taking.then(() => this.takePicture(note)).catch(() => {});
  }

  private async takePicture({ slot, wanted }: { slot: number; wanted: boolean }): Promise<void> {
    const { width, height } = this.options;
    const bgra = await (await this.frames)?.take(slot);
    if (!bgra || this.destroyed) return;
    const bitmap = { width, height, bgra };
    if (!wanted) {
      this.emit('paint', bitmap);
      return;
    }
    for (const { resolve } of this.captures.splice(0)) resolve(bitmap);
  }

  private lost(): void {
    if (!this.destroyed) this.emit('gone', { reason: 'the browser ended' });
  }

  private tell(expression: string): void {
    this.page?.session.tell('Runtime.evaluate', { expression });
  }
}
