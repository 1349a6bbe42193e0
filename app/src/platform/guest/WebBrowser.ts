import { type Attached, Browser, refuse } from '../browser/Browser.ts';
import { Loudspeaker } from '../browser/Loudspeaker.ts';
import type { GuestBrowser, GuestPage, GuestPageOptions } from '../DesktopPlatform.ts';
import { behindProxy, type MayConnect, openGuestProxy } from './GuestProxy.ts';
import { WebPage } from './WebPage.ts';

const ANSWER_MS = 5000;

/** The browser of all pages of the wide web: where somebody has signed in on one of them, the next one is signed in, too. */
export class WebBrowser implements GuestBrowser {
  private running: Promise<Browser> | null = null;
  /** Made ready before the outputs run. It begins with the first page. */
  private first: ReturnType<WebBrowser['makeReady']> | null;
  private readonly pages = new Set<GuestPage>();
  /** Of each browser in which a page was muted. */
  private readonly loudspeakers = new WeakMap<Browser, Promise<Loudspeaker | undefined>>();

  constructor(
    private readonly name: string,
    private readonly mayConnect: MayConnect,
  ) {
    this.first = this.makeReady();
  }

  openPage(options: GuestPageOptions): GuestPage {
    const page = new WebPage(this, options);
    this.pages.add(page);
    page.once('closed', () => this.pages.delete(page));
    return page;
  }

  /** An empty page. A browser that hangs is ended, and takes no further page along. */
  async open(size: { width: number; height: number }): Promise<Attached> {
    const wasRunning = this.running !== null;
    return this.tryOpening(size).catch((error) => {
      if (wasRunning) return this.tryOpening(size);
      throw error;
    });
  }

  close(): void {
    for (const page of this.pages) page.destroy();
    this.first?.cancel();
    this.first = null;
    this.end();
  }

  /** The next page begins in a new browser. */
  end(): void {
    this.running?.then((browser) => browser.close()).catch(() => {});
    this.running = null;
  }

  /** On this computer's speakers: a page that nobody sees would be heard all the same. */
  async setAudible(browser: Browser, audible: boolean): Promise<void> {
    if (!audible && !this.loudspeakers.has(browser)) this.loudspeakers.set(browser, openLoudspeaker(browser));
    await (await this.loudspeakers.get(browser))?.setAudible(audible);
  }

  private async tryOpening({ width, height }: { width: number; height: number }): Promise<Attached> {
    this.running ??= this.launch();
    const browser = await this.running;
    const late = setTimeout(() => browser.kill(), ANSWER_MS);
    return browser.openPage({ url: 'about:blank', newWindow: true, width, height }).finally(() => clearTimeout(late));
  }

  private makeReady() {
    let begin = () => {};
    let cancel = () => {};
    const when = new Promise<void>((resolve, reject) => {
      begin = resolve;
      cancel = () => reject(new Error('No page was opened'));
    });
    const browser = this.start(when);
    browser.catch(() => {}); // whoever opens a page begins another one
    return { browser, begin, cancel };
  }

  private launch(): Promise<Browser> {
    const { first } = this;
    this.first = null;
    first?.begin();
    const launched = first ? first.browser.catch(() => this.start()) : this.start();
    const forget = () => {
      if (this.running === launched) this.running = null;
    };
    launched.then(({ session }) => session.once('detached', forget), forget);
    return launched;
  }

  private async start(when?: Promise<void>): Promise<Browser> {
    const proxy = await openGuestProxy(this.mayConnect);
    const options = {
      desktop: this.name,
      headless: true,
      isForViewers: true,
      givesWay: true,
      when,
      switches: behindProxy(proxy.port),
    };
    const browser = await Browser.launch(options).catch((error) => {
      proxy.close();
      throw error;
    });
    const { session, devTools } = browser;
    session.once('detached', proxy.close);
    session.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const page = { browser, session: devTools.session(sessionId), targetId: targetInfo.targetId };
      if (targetInfo.openerId) refuse(page);
      else page.session.tell('Runtime.runIfWaitingForDebugger');
    });
    await session.send('Browser.grantPermissions', { permissions: [] });
    await session.send('Browser.setDownloadBehavior', { behavior: 'deny' });
    const filter = [{ type: 'page' }];
    await session.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter,
    });
    // With its last window the browser forgets who has signed in: so this one stays.
    session.tell('Target.createTarget', { url: 'about:blank', newWindow: true, width: 1, height: 1 });
    return browser;
  }
}

const openLoudspeaker = (browser: Browser) =>
  Loudspeaker.open(browser).catch((error: Error) => {
    if (browser.running) console.warn('[Platform] Web pages cannot be muted:', error.message);
    return undefined;
  });
