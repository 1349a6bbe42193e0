/*
 * Turns one page of a shared browser into an object that can be loaded, filmed and used from
 * outside. Opening begins in the constructor, and whatever is asked of the page waits for it. load
 * and run pass failures on to their caller; the other commands go through tell, which drops them.
 * What the page does comes back as events. Times of loading and of wanting pictures are kept as
 * well, because they decide whether the browser is ended together with the page.
 */
import { EventEmitter } from 'node:events';
import type { Protocol } from 'devtools-protocol';
import type { GuestInput } from '../../../shared/desktop.ts';
import type { Attached } from '../browser/Browser.ts';
import type { DevToolsSession } from '../browser/DevTools.ts';
import { PageContent } from '../browser/PageContent.ts';
import type { GuestPage, GuestPageEvents, GuestPageOptions } from '../DesktopPlatform.ts';
import { PagePictures } from './PagePictures.ts';

/**
 * The place in the list is the number of the button: 0 is left, 2 is right.
 */
const BUTTONS = ['left', 'middle', 'right', 'back', 'forward'] as const;
const MOUSE = { move: 'mouseMoved', press: 'mousePressed', release: 'mouseReleased' } as const;
/** A page that has loaded is seen within this time, also on a busy computer. */
const PAINT_MS = 3000;

interface Opened {
  page: Attached;
  content: PageContent;
  pictures: PagePictures;
}

/** The browser that it opens in. */
interface Home {
  open(size: { width: number; height: number }): Promise<Attached>;
  setAudible(browser: Attached['browser'], audible: boolean): Promise<void>;
  end(): void;
}

export class WebPage extends EventEmitter<GuestPageEvents> implements GuestPage {
  destroyed = false;
  pid: number | undefined;
  canGoBack = false;
  canGoForward = false;
  private readonly opened: Promise<Opened>;
  /**
   * Kept beside the promise so that url, hasFailed and destroy can use it without waiting. It is
   * undefined until the browser has given a page.
   */
  private content: PageContent | undefined;
  /**
   * Infinity stands for not yet: the awaited time is then minus infinity and exceeds no limit.
   */
  private loadedAt = Number.POSITIVE_INFINITY;
  /** Since when pictures of it are wanted. */
  private wantedAt = Number.POSITIVE_INFINITY;
  private hasPicture = false;
  /**
   * Keeps the verdict when pictures are no longer wanted, as wantedAt is then forgotten.
   */
  private hasStayedDark = false;

  constructor(
    private readonly home: Home,
    private readonly options: GuestPageOptions,
  ) {
    super();
    this.opened = this.open();
    // whoever loads a page is told; it can't be loaded again
    this.opened.catch(() => this.loseBrowser());
    // Only the first real load sets the time: Math.min keeps it through later ones.
    this.on('loaded', () => {
      if (this.url) this.loadedAt = Math.min(this.loadedAt, performance.now()); // else it was the empty page
    });
    this.once('picture', () => {
      this.hasPicture = true;
    });
  }

  get url(): string {
    return this.content?.url ?? '';
  }

  get hasFailed(): boolean {
    return this.content?.showsError ?? false;
  }

  async load(url: string): Promise<void> {
    await (await this.opened).content.load(url);
  }

  async run(script: string): Promise<unknown> {
    return (await this.opened).content.run(script);
  }

  back(): void {
    this.step(-1);
  }

  forward(): void {
    this.step(1);
  }

  reload(): void {
    this.tell((session) => session.send('Page.reload'));
  }

  sendPictures(wanted: boolean, quality: number): void {
    // Has to come before wantedAt changes, which staysDark reads. Loaded at 1000, wanted from 2000
    // and given up at 5500, a page without a picture has waited 3500 ms: that stays on record,
    // though wantedAt is reset next.
    this.hasStayedDark = this.staysDark;
    // Asking again while pictures are wanted keeps the earlier time, so repeated calls can't put
    // off the limit.
    this.wantedAt = wanted ? Math.min(this.wantedAt, performance.now()) : Number.POSITIVE_INFINITY;
    this.tell((_, { pictures }) => pictures.send(wanted ? quality : 0));
    this.tell((_, { page }) => this.home.setAudible(page.browser, wanted));
  }

  input(input: GuestInput): void {
    this.tell((session) => {
      if (input.kind === 'key') return session.send('Input.dispatchKeyEvent', keyEvent(input));
      const { x, y } = input;
      if (input.kind === 'wheel') {
        const { deltaX, deltaY } = input;
        return session.send('Input.dispatchMouseEvent', { type: 'mouseWheel', x, y, deltaX, deltaY });
      }
      const button = input.action === 'move' ? 'none' : BUTTONS[input.button];
      return session.send('Input.dispatchMouseEvent', {
        type: MOUSE[input.action],
        x,
        y,
        button,
        clickCount: input.clicks,
      });
    });
  }

  destroy(): void {
    if (this.destroyed) return;
    // Set before the target is closed: the session detaches after that, and loseBrowser must then
    // stay silent.
    this.destroyed = true;
    this.content?.end();
    // If the page is still opening, this waits and closes it as soon as it is there. The 'closed'
    // event below doesn't wait for it.
    this.tell((_, { page }) => page.browser.session.send('Target.closeTarget', { targetId: page.targetId }));
    // The browser may be at fault, and would show no other page either. Without need, sign-ins would be lost.
    if (this.staysDark) this.home.end();
    this.emit('closed');
  }

  /** It has loaded and pictures of it are wanted, or were, but none came in all that time. */
  private get staysDark(): boolean {
    // The later of the two times counts. Loaded at 1000 and wanted from 4000, a page is dark only
    // after 7000.
    const awaitedMs = performance.now() - Math.max(this.loadedAt, this.wantedAt);
    return !this.hasPicture && (this.hasStayedDark || awaitedMs > PAINT_MS);
  }

  private async open(): Promise<Opened> {
    const page = await this.home.open(this.options);
    const content = new PageContent(page, page.targetId, (event, ...values) => this.emit(event, ...(values as never)));
    // Set before the page is furnished, so that destroy can already end it while those commands
    // are under way.
    this.content = content;
    // Listens before furnish enables the events of the page, so the first ones aren't missed.
    const pictures = new PagePictures(page, this.options, (jpeg) => this.emit('picture', jpeg));
    await this.furnish(page);
    return { page, content, pictures };
  }

  private async furnish({ session, targetId }: Attached): Promise<void> {
    const { width, height } = this.options;
    session.once('detached', () => this.loseBrowser());
    // Each paused request stands still until decide has answered it.
    session.on('Fetch.requestPaused', (request) => this.decide(session, targetId, request));
    // An open dialog would hold up the scripts of the page, and nobody outside could answer it.
    session.on('Page.javascriptDialogOpening', () => session.tell('Page.handleJavaScriptDialog', { accept: false }));
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id === targetId) this.lookUpHistory();
    });
    // Links for other programs are no requests, and lead nowhere here; their page is told all the same.
    session.on('Page.frameRequestedNavigation', ({ frameId, url }) => {
      if (frameId === targetId && !/^https?:/.test(url)) this.options.onNavigate(url);
    });
    // A new fragment or pushState changes the history without a frameNavigated event.
    session.on('Page.navigatedWithinDocument', () => this.lookUpHistory());
    session.on('Page.windowOpen', ({ url }) => this.emit('window-refused', url));
    // The page counts as opened only when all of these are confirmed. As load waits for that, no
    // address is loaded before Fetch holds back documents for onNavigate.
    await Promise.all([
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Page.setLifecycleEventsEnabled', { enabled: true }),
      session.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] }),
      session.send('Emulation.setDeviceMetricsOverride', { width, height, deviceScaleFactor: 1, mobile: false }),
    ]);
  }

  /**
   * Reached when opening fails and when the session detaches later; a page that was destroyed on
   * purpose tells nothing.
   */
  private loseBrowser(): void {
    if (!this.destroyed) this.emit('browser-gone');
  }

  private decide(
    session: DevToolsSession,
    frame: string,
    { requestId, frameId, request }: Protocol.Fetch.RequestPausedEvent,
  ): void {
    // Only the page's own frame is put to onNavigate; documents of frames within it go on unasked.
    if (frameId !== frame || this.options.onNavigate(request.url)) session.tell('Fetch.continueRequest', { requestId });
    else session.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
  }

  private lookUpHistory(): void {
    this.tell(async (session) => {
      const { currentIndex, entries } = await session.send('Page.getNavigationHistory');
      // With two entries and index 0 there is no way back, but one forward, as 0 < 1. Both are set
      // before 'navigated' is emitted, so listeners read the new values.
      this.canGoBack = currentIndex > 0;
      this.canGoForward = currentIndex < entries.length - 1;
      this.emit('navigated');
    });
  }

  private step(by: 1 | -1): void {
    this.tell(async (session) => {
      const { currentIndex, entries } = await session.send('Page.getNavigationHistory');
      // Beyond either end there is no entry, and the step does nothing.
      const entry = entries[currentIndex + by];
      if (entry) await session.send('Page.navigateToHistoryEntry', { entryId: entry.id });
    });
  }

  /**
   * Returns at once. Commands wait on the same promise and so begin in the order of the calls,
   * which keeps a press ahead of its release. The catch also covers a page that never opened.
   */
  private tell(command: (session: DevToolsSession, opened: Opened) => Promise<unknown>): void {
    this.opened.then((opened) => command(opened.page.session, opened)).catch(() => {}); // it was closed meanwhile
  }
}

/**
 * A key of one character types itself and Enter types '\r', both as keyDown with text. Others,
 * such as ArrowLeft, have no text and go as rawKeyDown. A release is keyUp and carries no text, so
 * that nothing is typed twice.
 */
function keyEvent(input: Extract<GuestInput, { kind: 'key' }>): Protocol.Input.DispatchKeyEventRequest {
  const { key, code, keyCode, modifiers, action } = input;
  const typed = key.length === 1 ? key : key === 'Enter' ? '\r' : undefined;
  const type = action === 'release' ? 'keyUp' : typed ? 'keyDown' : 'rawKeyDown';
  return { type, key, code, modifiers, windowsVirtualKeyCode: keyCode, ...(action === 'press' && { text: typed }) };
}
