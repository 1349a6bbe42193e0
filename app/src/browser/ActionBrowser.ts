import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { BrowserState, GuestInput } from '../../shared/desktop.ts';
import { DID_NOT_LOAD, WENT_BY_ITSELF } from '../../shared/show.ts';
import { config } from '../config/index.ts';
import type { DesktopPlatform, DesktopWindow, GuestBrowser, GuestPage } from '../platform/DesktopPlatform.ts';
import { codeOf, messageOf } from '../utils/errors.ts';
import * as frames from './frames.ts';
import { paced } from './paced.ts';
import { guestUrl } from './requests.ts';
import { toolbarBridge } from './toolbar-bridge.ts';

const CAPTURE = { width: 1920, height: 1080 };
const TOOLBAR_HEIGHT = 48;
const JPEG_QUALITY = 86;
const TO_OUTPUTS_MS = 1000 / 30;
/** The operator's own view may be calmer than the outputs. */
const PREVIEW_INTERVAL_MS = 1000 / 12;
/** Nobody waits any longer for a page of which nothing comes. */
const PATIENCE_MS = 30_000;
const COME_BACK_MS = 1000;
const STOPPED = 'Browser renderer stopped. Reload the page to try again.';

export const TOOLBAR_PAGE = pathToFileURL(join(config.paths.base, 'src/browser/toolbar.html')).href;

export interface BrowserSurroundings {
  readonly platform: Pick<DesktopPlatform, 'openWindow'>;
  readonly guests: GuestBrowser;
  isLocalAppUrl(url: string): boolean;
}

export interface Row {
  readonly rowKey: string;
  /** The address it was opened with. */
  readonly url: string;
  target: frames.RenderTarget;
  priority: number;
}

interface BrowserListeners {
  /** It goes elsewhere, or its first picture has come there. */
  onRouted(): void;
  /** The outputs show what it was taken for. */
  onShown(): void;
  /** Its browser ended: it is off the outputs, and comes back by itself. */
  onLost(): void;
  /** It went off the outputs; `says` what became of it, in words that follow its name. */
  onFailed(says: string): void;
  onClosed(wasLive: boolean): void;
}

/** One page of the wide web: out of sight for itself, in a window for the operator, and on the outputs when live. */
export class ActionBrowser {
  /** Where the page goes as soon as there is a picture of it. */
  output: frames.RenderTarget | 'none' = 'none';
  /** Its pictures have come there. */
  isSeen = false;
  window: DesktopWindow | null = null;
  private page: GuestPage;
  private newest: Buffer | null = null;
  private error = '';
  private loading = false;
  /** The page's process ended. */
  private lost = false;
  /** Nothing has come of its load. */
  private isEmpty = false;
  private patience: NodeJS.Timeout | undefined;
  private latestLoad: Promise<void> | undefined;
  private closed = false;
  /** Where it was when its browser ended; nothing once it is seen again, or taken off. */
  private comesBackTo: string | null = null;
  private nextTry: NodeJS.Timeout | undefined;
  private readonly sendToOutputs = paced(TO_OUTPUTS_MS, () => {
    if (this.output === 'none' || !this.newest) return;
    frames.set(this.newest, this.output, this.row.priority);
    if (this.isSeen) return;
    this.isSeen = true;
    this.comesBackTo = null;
    this.listeners.onRouted();
    this.listeners.onShown();
  });
  private readonly sendToWindow = paced(PREVIEW_INTERVAL_MS, () => {
    if (this.newest) this.window?.send('action-browser:picture', this.newest);
  });

  constructor(
    private readonly around: BrowserSurroundings,
    readonly row: Row,
    private readonly listeners: BrowserListeners,
  ) {
    this.page = this.openPage();
    this.navigate(row.url);
  }

  /** Throws for an address that nobody may open here. */
  navigate(address: string): void {
    const url = this.allowed(address);
    this.error = '';
    this.isEmpty = false;
    const load = this.page.load(url);
    this.latestLoad = load;
    load.catch((error) => {
      const isAborted = codeOf(error) === 'ERR_ABORTED';
      if (!isAborted) this.loadFailed(codeOf(error), messageOf(error));
      // It was a download, a link for another program, or nothing at all. A page that shows already stays.
      else if (load === this.latestLoad && (!this.page.url || this.page.hasFailed))
        this.giveUp('its address gives no page');
    });
    this.awaitPicture();
  }

  /** Puts the page on the air, a broken one once it has loaded again. */
  take(output: frames.RenderTarget): void {
    const wasSeen = this.isSeen;
    this.route(output);
    if (wasSeen) this.listeners.onShown();
    if (this.isBroken) this.step(() => this.reload());
  }

  /** An output that it stays on, or that showed another page, keeps its last picture until there is a new one. */
  route(output: frames.RenderTarget | 'none'): void {
    this.output = output;
    frames.keepOn(output);
    if (output === 'none') {
      this.isSeen = false;
      this.comesBackTo = null;
    }
    this.sendToOutputs();
    this.listeners.onRouted();
    this.wantPictures();
  }

  setPriority(priority: number): void {
    this.row.priority = priority;
    this.sendToOutputs();
  }

  show(): void {
    if (this.window) {
      this.window.show();
      return;
    }
    const window = this.around.platform.openWindow({
      width: CAPTURE.width,
      height: CAPTURE.height + TOOLBAR_HEIGHT,
      title: 'Torva Web Browser',
      show: true,
      bridge: toolbarBridge,
      onOpenWindow: () => null,
      onNavigate: (url) => url === TOOLBAR_PAGE,
    });
    this.window = window;
    window.on('loaded', () => {
      this.publish();
      this.wantPictures();
    });
    window.once('closed', () => this.close());
    window.load(TOOLBAR_PAGE).catch((error) => {
      console.error('[Action Browser] Could not load browser controls:', error);
      this.close();
    });
  }

  close(): void {
    if (this.closed) return;
    this.closed = true;
    clearTimeout(this.patience);
    const wasLive = this.output !== 'none';
    this.output = 'none';
    this.comesBackTo = null;
    this.page.destroy();
    this.window?.destroy();
    this.listeners.onClosed(wasLive);
  }

  /** A key of the toolbar. */
  run(command: unknown, value: unknown): void {
    if (command === 'go') this.navigate(String(value));
    if (command === 'back' && this.page.canGoBack) this.step(() => this.page.back());
    if (command === 'forward' && this.page.canGoForward) this.step(() => this.page.forward());
    if (command === 'reload') this.step(() => this.reload());
  }

  input(input: GuestInput): void {
    this.page.input(input);
  }

  private step(take: () => void): void {
    this.error = '';
    take();
  }

  private reload(): void {
    const { url } = this.page;
    if (url && !this.isBroken) {
      this.page.reload();
      return;
    }
    if (this.lost || this.isEmpty) {
      this.page.destroy();
      this.page = this.openPage();
      this.wantPictures();
    }
    this.navigate(this.comesBackTo ?? (url || this.row.url));
  }

  private openPage(): GuestPage {
    const page = this.around.guests.openPage({ ...CAPTURE, onNavigate: (url) => this.mayNavigate(url) });
    this.lost = false;
    page.on('picture', (jpeg) => {
      this.newest = jpeg;
      if (this.isEmpty) this.cameLate();
      this.awaitPicture();
      this.sendToOutputs();
      this.sendToWindow();
    });
    page.on('navigated', () => {
      this.awaitPicture();
      this.publish();
    });
    page.on('load-started', () => this.setLoading(true));
    page.on('load-stopped', () => this.setLoading(false));
    page.on('load-failed', ({ code, description }) => this.loadFailed(code, description));
    page.on('window-refused', (url) => {
      if (this.mayNavigate(url)) this.navigate(url);
    });
    page.on('gone', () => {
      this.lost = true;
      this.fail(STOPPED);
    });
    page.on('browser-gone', () => this.loseBrowser());
    return page;
  }

  private get isBroken(): boolean {
    return this.lost || this.isEmpty || this.page.hasFailed;
  }

  private get isWatched(): boolean {
    return this.output !== 'none' || this.window !== null;
  }

  /** Somebody may have killed it, or the computer had too little room for it. */
  private loseBrowser(): void {
    this.lost = true;
    if (this.isSeen) {
      this.comesBackTo = this.page.url;
      this.isSeen = false;
      frames.clear();
      this.listeners.onRouted();
      this.listeners.onLost();
    }
    this.fail(STOPPED);
  }

  /** Until it is seen again, whatever is in its way, or nobody wants it any more. */
  private comeBack(): void {
    clearTimeout(this.nextTry);
    this.nextTry = setTimeout(() => {
      if (this.comesBackTo === null) return;
      this.lost = true;
      try {
        this.reload();
      } catch (error) {
        this.fail(messageOf(error)); // without a file handle, nobody can say which addresses are this computer's own
      }
    }, COME_BACK_MS);
  }

  private wantPictures(): void {
    if (!this.isWatched) this.newest = null; // it grows old
    this.page.sendPictures(this.isWatched, JPEG_QUALITY);
    this.awaitPicture();
  }

  /** Each sign of life before the first picture gives it as long again. */
  private awaitPicture(): void {
    clearTimeout(this.patience);
    if (!this.isWatched || this.newest || this.closed) return;
    this.patience = setTimeout(() => this.giveUp('it does not answer'), PATIENCE_MS).unref();
  }

  private cameLate(): void {
    this.isEmpty = false;
    this.error = '';
    this.publish();
  }

  private giveUp(why: string): void {
    this.isEmpty = true;
    const says = `${DID_NOT_LOAD}: ${why}`;
    this.fail(this.error || `The page ${says}`, says);
  }

  private allowed(address: string): string {
    return guestUrl(address, this.around.isLocalAppUrl);
  }

  private mayNavigate(url: string): boolean {
    try {
      this.allowed(url);
      return true;
    } catch (error) {
      this.error = messageOf(error);
      this.publish();
      return false;
    }
  }

  private setLoading(loading: boolean): void {
    this.loading = loading;
    this.publish();
  }

  /** What counts as a failure is decided by `PageContent`. */
  private loadFailed(code: string | undefined, description: string): void {
    this.loading = false;
    if (code === 'ERR_ABORTED' || this.closed) this.publish();
    else this.fail(description);
  }

  /** Nothing broken stays on the air. */
  private fail(error: string, says = DID_NOT_LOAD): void {
    this.error = error;
    this.newest = null;
    if (this.comesBackTo !== null) this.comeBack();
    else if (this.output !== 'none') {
      const { isSeen } = this;
      this.route('none');
      this.listeners.onFailed(isSeen ? WENT_BY_ITSELF : says);
    }
    this.publish();
  }

  private publish(): void {
    const { url, canGoBack: back, canGoForward: forward } = this.page;
    const state: BrowserState = { url: url || this.row.url, back, forward, loading: this.loading, error: this.error };
    if (!this.closed) this.window?.send('action-browser:state', state);
  }
}
