import { EventEmitter } from 'node:events';
import type { Protocol } from 'devtools-protocol';
import { WINDOW_HELD } from '../../../shared/desktop.ts';
import { type Attached, refuse } from '../browser/Browser.ts';
import type { DevToolsSession } from '../browser/DevTools.ts';
import { PageContent } from '../browser/PageContent.ts';
import type { DesktopWindow, WindowEvents, WindowOptions } from '../DesktopPlatform.ts';
import { BINDING, bridgeScript, deliver, readPageMessage, type ShellMessage } from './pageLink.ts';
import type { Requests } from './Requests.ts';
import type { OpenedWindow, WindowBrowser, WindowNote } from './WindowBrowser.ts';

/** What a page opens stands beside it and doesn't hide it. */
const POPUP = { width: 1280, height: 760 };

let lastId = 0;

/** What a window needs of the windows around it. */
export interface Neighbours {
  browser: WindowBrowser;
  requests: Requests;
  /** Makes a window of its own out of what a page opened. */
  adopt(popup: OpenedWindow, options: WindowOptions): DesktopWindow;
}

/** One window. It outlives its browser: when that dies, `reopen` gives it another with the same page. */
export class BrowserWindow extends EventEmitter<WindowEvents> implements DesktopWindow {
  readonly id = ++lastId;
  destroyed = false;
  pid: number | undefined;
  private readonly options: WindowOptions;
  private readonly neighbours: Neighbours;
  private opened: Promise<OpenedWindow>;
  private page: OpenedWindow | undefined;
  private content: PageContent | undefined;
  private contexts = new Map<number, Protocol.Runtime.ExecutionContextDescription>();
  /** Address of the window that the page asked for last; the browser refuses some by itself. */
  private asked = '';
  private ownLoad: string | null = null;
  private isShown: boolean;
  private isMaximized = false;
  private hasFocus = false;
  private placed = false;
  private capturing: string[] = [];
  /** Its page, until the new browser shows it: that one may die, too. */
  private comesBackTo: string | undefined;
  /** Set while a new window still has the empty page, which nobody needs to hear of. */
  private blankLoaded: (() => void) | undefined;

  constructor(neighbours: Neighbours, options: WindowOptions, popup?: OpenedWindow) {
    super();
    this.neighbours = neighbours;
    this.options = options;
    this.isShown = options.show ?? false;
    this.placed = popup !== undefined;
    this.opened = popup ? this.furnish(popup) : this.open();
    this.opened.catch(() => {}); // whoever loads a page is told
  }

  get url(): string {
    return this.content?.url ?? '';
  }

  async load(url: string): Promise<void> {
    await this.opened;
    this.ownLoad = new URL(url).href.replace(/#.*$/, '');
    try {
      await this.content!.load(url);
    } finally {
      this.ownLoad = null;
    }
    const { browser, session } = this.page!;
    // A mouse's back button would lead to the empty page that the window began with.
    await session.send('Page.resetNavigationHistory').catch(() => {}); // it was closed meanwhile
    this.pid = await browser.findPagePid(session).catch(() => undefined);
  }

  async run(script: string): Promise<unknown> {
    await this.opened;
    return this.content!.run(script);
  }

  send(channel: string, ...values: unknown[]): void {
    this.deliver({ kind: 'event', channel, values });
  }

  show(): void {
    this.isShown = true;
    this.place();
    this.emit('show');
  }

  maximize(): void {
    this.isMaximized = true;
    this.place('maximized');
  }

  async allowMediaCapture(origins: string[]): Promise<void> {
    this.capturing = origins;
    const { browser } = await this.opened;
    for (const origin of origins) {
      await browser.session
        .send('Browser.grantPermissions', { origin, permissions: ['audioCapture', 'videoCapture'] })
        .catch(() => {}); // the browser gives no capture at all to an address that isn't secure
    }
  }

  async copyText(text: string): Promise<void> {
    const isTaken = await this.run(`{
      const give = (event) => {
        event.clipboardData.setData('text/plain', ${JSON.stringify(text)});
        event.preventDefault();
        event.stopImmediatePropagation();
      };
      addEventListener('copy', give, true);
      const isTaken = document.execCommand('copy');
      removeEventListener('copy', give, true);
      isTaken;
    }`);
    if (!isTaken) throw new Error('The clipboard takes nothing now');
  }

  async clearStorage(): Promise<void> {
    const { browser, session } = await this.opened;
    await browser.session.send('Storage.clearCookies');
    await session.send('Storage.clearDataForOrigin', { origin: '*', storageTypes: 'local_storage' });
  }

  destroy(): void {
    this.opened.then(
      ({ browser, targetId }) => browser.session.tell('Target.closeTarget', { targetId }),
      () => {},
    );
    this.end();
  }

  /** After the browser is gone: the same window with the same page in a new one. */
  async reopen(): Promise<void> {
    this.comesBackTo ??= this.url;
    const url = this.comesBackTo;
    this.content?.end();
    this.placed = false;
    this.opened = this.open();
    await this.opened;
    await this.allowMediaCapture(this.capturing);
    if (url) await this.load(url);
    this.comesBackTo = undefined;
  }

  takeNote({ event, windowId }: WindowNote): void {
    const isMine = windowId === this.page?.windowId;
    if (event === 'resize') {
      if (isMine) this.emit('resize');
    } else if (isMine !== this.hasFocus) {
      this.hasFocus = isMine;
      this.emit(isMine ? 'focus' : 'blur');
    }
  }

  owns(targetId: string): boolean {
    return this.page?.targetId === targetId;
  }

  /** A page asked for a window; the browser has made one that waits for a decision. */
  takePopup(popup: Attached): void {
    const settings = this.options.onOpenWindow?.(this.asked);
    this.asked = '';
    if (!settings) {
      refuse(popup);
      return;
    }
    const { browser, adopt } = this.neighbours;
    const { width = POPUP.width, height = POPUP.height, onOpened, ...options } = settings;
    browser.makePopup(popup, { width, height }).then(
      (windowId) => {
        const window = adopt({ ...popup, windowId }, { ...options, width, height, show: true });
        onOpened?.(window);
      },
      () => refuse(popup),
    );
  }

  private async open(): Promise<OpenedWindow> {
    const page = await this.neighbours.browser.open(this.options.title);
    const blank = new Promise<void>((resolve) => {
      this.blankLoaded = resolve;
    });
    await this.furnish(page);
    await blank;
    this.blankLoaded = undefined;
    return page;
  }

  /** Everything that must be there before the page's first script. */
  private async furnish(page: OpenedWindow): Promise<OpenedWindow> {
    this.page = page;
    this.contexts.clear();
    this.content = new PageContent(page, page.targetId, (event, ...values) => {
      if (!this.blankLoaded) this.emit(event, ...(values as never));
      else if (event === 'loaded') this.blankLoaded();
    });
    this.hear(page);
    this.once('loaded', () => this.firstLoaded());
    await this.prepare(page.session);
    return page;
  }

  private hear({ session, browser }: OpenedWindow): void {
    session.once('detached', () => {
      if (browser.running) this.end();
    });
    session.on('Page.windowOpen', ({ url }) => {
      this.asked = url;
    });
    session.on('Page.javascriptDialogOpening', ({ type }) => {
      if (type !== 'beforeunload') return;
      // The browser's question would stop the page while it stands there; the page asks by itself and runs on.
      const accept = this.ownLoad !== null;
      session.tell('Page.handleJavaScriptDialog', { accept });
      if (!accept) session.tell('Runtime.evaluate', { expression: `dispatchEvent(new Event('${WINDOW_HELD}'))` });
    });
    session.on('Fetch.requestPaused', (request) => this.decide(request));
    session.on('Runtime.executionContextCreated', ({ context }) => this.contexts.set(context.id, context));
    session.on('Runtime.executionContextDestroyed', ({ executionContextId }) =>
      this.contexts.delete(executionContextId),
    );
    session.on('Runtime.executionContextsCleared', () => this.contexts.clear());
    session.on('Runtime.bindingCalled', (call) => this.takeMessage(call));
  }

  private async prepare(session: DevToolsSession): Promise<void> {
    const commands = [
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Page.setLifecycleEventsEnabled', { enabled: true }),
      session.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] }),
    ];
    if (this.options.bridge) {
      const source = bridgeScript(this.options.bridge);
      commands.push(session.send('Runtime.addBinding', { name: BINDING }));
      commands.push(session.send('Page.addScriptToEvaluateOnNewDocument', { source }) as Promise<never>);
    }
    commands.push(session.send('Runtime.runIfWaitingForDebugger'));
    await Promise.all(commands);
  }

  private firstLoaded(): void {
    this.emit('ready-to-show');
    if (this.isShown) this.place(this.isMaximized ? 'maximized' : undefined);
  }

  /** The page's own steps to another address need a yes; ours and those of frames inside don't. */
  private decide({ requestId, frameId, request, redirectedRequestId }: Protocol.Fetch.RequestPausedEvent): void {
    const { session, targetId } = this.page!;
    const isOwn = this.ownLoad !== null && (request.url === this.ownLoad || redirectedRequestId !== undefined);
    const free = frameId !== targetId || isOwn;
    if (free || (this.options.onNavigate?.(request.url) ?? true)) session.tell('Fetch.continueRequest', { requestId });
    else session.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
  }

  private async takeMessage({ name, payload, executionContextId }: Protocol.Runtime.BindingCalledEvent): Promise<void> {
    const context = this.contexts.get(executionContextId);
    const isOutermost = context?.auxData?.frameId === this.page?.targetId;
    if (name !== BINDING || !isOutermost || !this.content) return;
    const from = { window: this, url: this.content.url };
    const message = readPageMessage(payload);
    const { requests } = this.neighbours;
    if (message.kind === 'send') {
      requests.take(from, message);
      return;
    }
    const { id } = message;
    try {
      this.deliver({ kind: 'answer', id, value: await requests.answer(from, message) }, context);
    } catch (error) {
      const { message: text, code } = error as Error & { code?: string };
      this.deliver({ kind: 'failure', id, message: text, code }, context);
    }
  }

  /** An answer goes to the document that asked, never to the one that came after it. */
  private deliver(message: ShellMessage, context?: Protocol.Runtime.ExecutionContextDescription): void {
    if (!this.options.bridge || this.destroyed) return;
    this.page?.session.tell('Runtime.evaluate', {
      expression: deliver(message),
      uniqueContextId: context?.uniqueId,
    });
  }

  private place(state?: 'maximized'): void {
    this.bringForward(state).catch(() => {}); // it was closed meanwhile
  }

  /** In the middle of the screen at first, later where the operator left it. */
  private async bringForward(state?: 'maximized'): Promise<void> {
    const { windowId } = await this.opened;
    const area = this.placed ? {} : await this.middle();
    this.placed = true;
    await this.neighbours.browser.control(`(async () => {
      const window = await chrome.windows.get(${windowId});
      if (window.state === 'minimized') await chrome.windows.update(window.id, { state: 'normal' });
      await chrome.windows.update(window.id, ${JSON.stringify({ ...area, focused: true })});
      if (${state !== undefined}) await chrome.windows.update(window.id, { state: '${state}' });
    })()`);
  }

  private async middle(): Promise<{ left: number; top: number; width: number; height: number }> {
    const script = '[screen.availLeft, screen.availTop, screen.availWidth, screen.availHeight]';
    const [left, top, availWidth, availHeight] = (await this.content!.run(script)) as [number, number, number, number];
    const width = Math.min(this.options.width, availWidth);
    const height = Math.min(this.options.height, availHeight);
    const space = this.options.aside ? 0 : availWidth - width;
    return { left: left + (space >> 1), top: top + ((availHeight - height) >> 1), width, height };
  }

  private end(): void {
    if (this.destroyed) return;
    this.destroyed = true;
    this.content?.end();
    this.emit('closed');
  }
}
