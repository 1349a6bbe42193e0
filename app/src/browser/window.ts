import { type OnAir, type Output, targetOf } from '../../shared/air.ts';
import type { ActionBrowserSettings, DesktopRequests, GuestInput } from '../../shared/desktop.ts';
import type { Sent } from '../../shared/looseValues.ts';
import { DID_NOT_LOAD, WENT_BY_ITSELF } from '../../shared/show.ts';
import type { Answer, DesktopPlatform, DesktopWindow, Sender } from '../platform/DesktopPlatform.ts';
import { recordOf } from '../utils/looseValues.ts';
import { isOwnAddress } from '../utils/web/ownAddress.ts';
import { ActionBrowser, type BrowserSurroundings, TOOLBAR_PAGE } from './ActionBrowser.ts';
import * as frames from './frames.ts';
import { browserPriority, browserRow, renderTarget, webUrl } from './requests.ts';

const CONTROLLER_PATHS = ['/controller', '/controller/', '/controller.html'];

interface BrowserShell extends Omit<BrowserSurroundings, 'guests'> {
  readonly platform: DesktopPlatform;
  serverPort(): number;
  controllerWindow(): DesktopWindow | null;
  /** The outputs show a row's page, as it was opened. */
  onBegan?(row: string, shown: { url: string; priority: number }): void;
  /** It is off the outputs by itself; `says` why, in words that follow the row's name. */
  onFailed?(row: string, says: string): void;
}

interface WebPages {
  /** Hears which page the show has on the outputs: it goes off with the show, also while the controller hangs. */
  follow(page: OnAir | undefined): void;
  /** Forgets the page, and who was signed in there. */
  close(): void;
}

/** Lets the controller put a web page on the outputs, one at a time. */
export function register(shell: BrowserShell): WebPages {
  const { platform, isLocalAppUrl } = shell;
  const guests = platform.openGuestBrowser((address, port) => port !== shell.serverPort() || !isOwnAddress(address));
  let current: ActionBrowser | null = null;
  let onAir: OnAir | undefined;
  /** Rows that the show has had on air. */
  const shown = new Set<string>();

  const liveRow = () => (current?.isSeen ? current.row.rowKey : null);
  const tellLiveRow = () => shell.controllerWindow()?.send('action-browser:live-row', liveRow());
  /** The open browser, when it belongs to this row. */
  const browserOf = (rowKey: unknown) => (current?.row.rowKey === rowKey ? current : null);

  function assertController({ window, url }: Sender): void {
    const isController = window === shell.controllerWindow() && isLocalAppUrl(url);
    if (!isController || !CONTROLLER_PATHS.includes(new URL(url).pathname)) {
      throw new Error('Only the Torva controller can open the Action Browser.');
    }
  }

  function open(settings: Sent<ActionBrowserSettings>): true {
    const given = recordOf(settings);
    const url = webUrl(given.url);
    const target = renderTarget(given.target);
    const priority = browserPriority(given.priority);
    const rowKey = browserRow(given.rowKey);
    const live = given.live === true;
    if (isLocalAppUrl(url)) throw new Error('The local Torva control server cannot be opened here.');
    // It was taken out before the controller got here.
    if (live && shown.has(rowKey) && onAir?.command.itemId !== rowKey) return true;

    const open = browserOf(rowKey);
    if (open && (open.row.url === url || (!live && open.output !== 'none'))) {
      if (live) {
        Object.assign(open.row, { target, priority });
        open.take(target);
      } else open.show();
      return true;
    }
    if (!live && current && current.output !== 'none')
      throw new Error('Stop the live Web Browser row before opening a different preview.');
    const before = current;
    current = null;
    before?.close();
    const row = { rowKey, url, target, priority };
    const browser = new ActionBrowser({ ...shell, guests }, row, {
      onRouted: tellLiveRow,
      onShown: () => shell.onBegan?.(rowKey, { url, priority: row.priority }),
      onFailed: (wasSeen) => shell.onFailed?.(rowKey, wasSeen ? WENT_BY_ITSELF : DID_NOT_LOAD),
      onClosed: (wasLive) => {
        if (current !== browser) return;
        current = null;
        frames.clear();
        tellLiveRow();
        if (wasLive) shell.onFailed?.(rowKey, 'went off the screen: its window was closed');
      },
    });
    current = browser;
    if (live) browser.take(target);
    else browser.show();
    return true;
  }

  const fromController = <Channel extends keyof DesktopRequests>(channel: Channel, answer: Answer<Channel>) =>
    platform.handle(channel, (from, ...values) => {
      assertController(from);
      return answer(...values);
    });

  fromController('action-browser:open', open);
  fromController('action-browser:target', (rowKey, target) => {
    const browser = browserOf(rowKey);
    if (!browser) return;
    browser.row.target = renderTarget(target);
    if (browser.output !== 'none') browser.route(browser.row.target);
  });
  fromController('action-browser:priority', (rowKey, priority) => {
    browserOf(rowKey)?.setPriority(browserPriority(priority));
  });
  fromController('action-browser:stop', (rowKey) => {
    const browser = browserOf(rowKey);
    if (browser) browser.route('none');
    else tellLiveRow();
  });
  fromController('action-browser:get-live-row', liveRow);

  const isToolbar = ({ window, url }: Sender) => window === current?.window && url === TOOLBAR_PAGE;
  platform.handle('action-browser:command', (from, command, value) => {
    if (!isToolbar(from)) throw new Error('Unauthorized browser controls.');
    current!.run(command, value);
  });
  platform.listen('action-browser:input', (from, input) => {
    if (isToolbar(from)) current!.input(input as GuestInput);
  });

  function follow(page: OnAir | undefined): void {
    onAir = page;
    const target = page ? asTarget(page.outputs) : 'none';
    if (page) shown.add(page.command.itemId);
    if (current && current.output !== 'none') {
      // Until another address shows, the one before stays where it is, and comes nowhere else.
      const isStill = current.row.rowKey === page?.command.itemId && !page.isLoading;
      const next = isStill ? target : common(current.output, target);
      if (next !== current.output) current.route(next);
    } else frames.keepOn(target);
  }
  const close = () => {
    current?.close();
    guests.close();
  };
  return { follow, close };
}

const asTarget = (outputs: readonly Output[]) => String(targetOf(outputs)) as frames.RenderTarget;

/** Where a page still stands until the next one shows. */
function common(one: frames.RenderTarget | 'none', other: frames.RenderTarget | 'none') {
  if (one === 'both') return other;
  return other === 'both' || other === one ? one : 'none';
}
