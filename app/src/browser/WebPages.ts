import { type OnAir, type Output, targetOf } from '../../shared/air.ts';
import type { ActionBrowserSettings } from '../../shared/desktop.ts';
import type { Sent } from '../../shared/looseValues.ts';
import { COMES_BACK } from '../../shared/show.ts';
import type { DesktopPlatform, DesktopWindow, GuestBrowser } from '../platform/DesktopPlatform.ts';
import { recordOf } from '../utils/looseValues.ts';
import { isOwnAddress } from '../utils/web/ownAddress.ts';
import { ActionBrowser, type BrowserSurroundings, type Row } from './ActionBrowser.ts';
import * as frames from './frames.ts';
import { browserPriority, browserRow, guestUrl, renderTarget } from './requests.ts';

export interface BrowserShell extends Omit<BrowserSurroundings, 'guests'> {
  readonly platform: DesktopPlatform;
  serverPort(): number;
  controllerWindow(): DesktopWindow | null;
  /** The outputs show a row's page, as it was opened. */
  onBegan?(row: string, shown: { url: string; priority: number }): void;
  /** It is off the outputs by itself, or only for now; `says` why, in words that follow the row's name. */
  onFailed?(row: string, says: string): void;
  onLost?(row: string, says: string): void;
}

/** The web pages of rows, one at a time: as a preview in a window, or on the outputs. */
export class WebPages {
  private readonly guests: GuestBrowser;
  private current: ActionBrowser | null = null;
  private onAir: OnAir | undefined;
  /** The page before, as long as its last picture stands for the next one. */
  private standing: OnAir | undefined;
  /** Rows that the show has had on air. */
  private readonly shown = new Set<string>();

  constructor(private readonly shell: BrowserShell) {
    this.guests = shell.platform.openGuestBrowser(
      (address, port) => port !== shell.serverPort() || !isOwnAddress(address),
    );
  }

  /** The browser behind a window's toolbar. */
  browserIn(window: DesktopWindow | null): ActionBrowser | null {
    return window && window === this.current?.window ? this.current : null;
  }

  get liveRow(): string | null {
    return this.current?.isSeen ? this.current.row.rowKey : null;
  }

  open(settings: Sent<ActionBrowserSettings>): true {
    const given = recordOf(settings);
    const row: Row = {
      url: guestUrl(given.url, this.shell.isLocalAppUrl),
      target: renderTarget(given.target),
      priority: browserPriority(given.priority),
      rowKey: browserRow(given.rowKey),
    };
    if (given.live === true) this.take(row);
    else this.preview(row);
    return true;
  }

  private take(row: Row): void {
    const { rowKey, url, target, priority } = row;
    const wasTakenOut = this.shown.has(rowKey) && this.onAir?.command.itemId !== rowKey;
    if (wasTakenOut) return; // before the controller got here
    const open = this.browserOf(rowKey);
    const browser = open?.row.url === url ? open : this.replaceBy(row);
    Object.assign(browser.row, { target, priority });
    browser.take(target);
  }

  private preview(row: Row): void {
    const open = this.browserOf(row.rowKey);
    const isLive = this.current !== null && this.current.output !== 'none';
    if (open && (isLive || open.row.url === row.url)) open.show();
    else if (isLive) throw new Error('Stop the live Web Browser row before opening a different preview.');
    else this.replaceBy(row).show();
  }

  private replaceBy(row: Row): ActionBrowser {
    const { shell, current: before } = this;
    this.current = null;
    before?.close();
    const browser = new ActionBrowser({ ...shell, guests: this.guests }, row, {
      onRouted: () => this.tellLiveRow(),
      onShown: () => shell.onBegan?.(row.rowKey, { url: row.url, priority: row.priority }),
      onLost: () => shell.onLost?.(row.rowKey, COMES_BACK),
      onFailed: (says) => shell.onFailed?.(row.rowKey, says),
      onClosed: (wasLive) => this.closed(browser, wasLive),
    });
    this.current = browser;
    return browser;
  }

  private closed(browser: ActionBrowser, wasLive: boolean): void {
    if (this.current !== browser) return;
    this.current = null;
    frames.clear();
    this.tellLiveRow();
    if (wasLive) this.shell.onFailed?.(browser.row.rowKey, 'went off the screen: its window was closed');
  }

  aim(rowKey: unknown, target: unknown): void {
    const browser = this.browserOf(rowKey);
    if (!browser) return;
    browser.row.target = renderTarget(target);
    if (browser.output !== 'none') browser.route(browser.row.target);
  }

  setPriority(rowKey: unknown, priority: unknown): void {
    this.browserOf(rowKey)?.setPriority(browserPriority(priority));
  }

  stop(rowKey: unknown): void {
    const browser = this.browserOf(rowKey);
    if (browser) browser.route('none');
    else this.tellLiveRow();
  }

  /** Hears which page the show has on the outputs: it goes off with the show, also while the controller hangs. */
  follow(page: OnAir | undefined, standing?: OnAir): void {
    const hasLeft = Boolean(this.standing && !standing && page?.isLoading);
    this.onAir = page;
    this.standing = standing;
    if (hasLeft) frames.clear();
    const target = page ? asTarget(page.outputs) : 'none';
    if (page) this.shown.add(page.command.itemId);
    const { current } = this;
    if (!current || current.output === 'none') {
      frames.keepOn(target);
      return;
    }
    // Until another address shows, the one before stays where it is, and comes nowhere else.
    const isOpen = current.row.rowKey === page?.command.itemId;
    const isBefore = hasLeft && !isOpen;
    const next = isOpen && !page?.isLoading ? target : common(current.output, isBefore ? 'none' : target);
    if (next !== current.output) current.route(next);
  }

  /** Forgets the page, and who was signed in there. */
  close(): void {
    this.current?.close();
    this.guests.close();
  }

  /** The open browser, when it belongs to this row. */
  private browserOf(rowKey: unknown): ActionBrowser | null {
    return this.current?.row.rowKey === rowKey ? this.current : null;
  }

  private tellLiveRow(): void {
    this.shell.controllerWindow()?.send('action-browser:live-row', this.liveRow);
  }
}

const asTarget = (outputs: readonly Output[]) => String(targetOf(outputs)) as frames.RenderTarget;

/** Where a page still stands until the next one shows. */
function common(one: frames.RenderTarget | 'none', other: frames.RenderTarget | 'none') {
  if (one === 'both') return other;
  return other === 'both' || other === one ? one : 'none';
}
