import { randomUUID } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol';
import { CLEANS_WHEN_ASKED } from '../../../shared/cleaning.ts';
import { type Attached, Browser } from '../browser/Browser.ts';
import type { DevToolsSession } from '../browser/DevTools.ts';
import { openExtension } from '../browser/extension.ts';
import type { Worker } from '../ProcessMeter.ts';
import { freeProfile } from './profileLock.ts';

/** Nothing of the browser itself comes between the operator and the desktop. */
const QUIET = ['--disable-save-password-bubble', '--hide-crash-restore-bubble'];
const LAUNCHES = 4;
const LAUNCH_PAUSE_MS = 700;

/** What the browser tells about one of its windows. */
export interface WindowNote {
  event: 'focus' | 'resize';
  windowId: number;
}

export interface OpenedWindow extends Attached {
  windowId: number;
}

interface Options {
  desktop: string;
  profile: string;
  headless: boolean;
  onExit: (exit: { exitCode?: number; signal?: string }) => void;
  onNote: (note: WindowNote) => void;
  /** A page asked for a window: this is its target, still without contents. */
  onPopup: (openerId: string, popup: Attached) => void;
}

const REPORT_WINDOWS = `
const tell = (event, windowId) => windowNote(JSON.stringify({ event, windowId }));
chrome.windows.onFocusChanged.addListener((id) => tell('focus', id));
chrome.windows.onBoundsChanged.addListener(({ id }) => tell('resize', id));`;

/** The browser with the windows that people see. Every page in it is one that was opened here. */
export class WindowBrowser {
  private readonly options: Options;
  private running: Promise<Browser> | null = null;
  private extension: DevToolsSession | undefined;
  private readonly expected = new Map<string, (page: Attached) => void>();

  constructor(options: Options) {
    this.options = options;
  }

  /** A minimised window with an empty page that waits for its first step. */
  async open(title: string): Promise<OpenedWindow> {
    await this.start();
    const mark = randomUUID();
    const attached = new Promise<Attached>((resolve) => this.expected.set(mark, resolve));
    const url = `data:text/html,<title>${encodeURIComponent(title)}</title><!--${mark}-->`;
    const windowId = await this.control<number>(
      `chrome.windows.create(${JSON.stringify({ url, type: 'popup', state: 'minimized' })})
        .then(({ id }) => id)`,
    );
    return { ...(await attached), windowId };
  }

  /** Pages open tabs in windows with an address bar; this makes a plain window of one and gives its id. */
  async makePopup({ browser, targetId }: Attached, size: { width?: number; height?: number }): Promise<number> {
    const { windowId } = await browser.session.send('Browser.getWindowForTarget', { targetId });
    return this.control<number>(`(async () => {
      const { id, type } = await chrome.windows.get(${windowId});
      if (type === 'popup') return id;
      const [tab] = await chrome.tabs.query({ windowId: id });
      const popup = await chrome.windows.create({ tabId: tab.id, type: 'popup', ...${JSON.stringify(size)} });
      return popup.id;
    })()`);
  }

  /** Runs in the extension that may move windows. */
  async control<Value = void>(expression: string): Promise<Value> {
    if (!this.extension) throw new Error('The browser is not running');
    const answer = await this.extension.send('Runtime.evaluate', {
      expression,
      awaitPromise: true,
      returnByValue: true,
    });
    if (answer.exceptionDetails) throw new Error(answer.exceptionDetails.exception?.description);
    return answer.result.value;
  }

  async processes(): Promise<Worker[]> {
    return (await this.running)?.processes() ?? [];
  }

  async close(): Promise<void> {
    const running = this.running;
    this.running = null;
    await running?.then((browser) => browser.close()).catch(() => {});
  }

  async start(): Promise<Browser> {
    this.running ??= this.launchPatiently().catch((error) => {
      this.running = null;
      throw error;
    });
    return this.running;
  }

  /** After a shell that was killed, its browser may still hold the profile for a moment; a busy computer may be late. */
  private async launchPatiently(): Promise<Browser> {
    for (let launches = 1; ; launches++) {
      try {
        return await this.launch();
      } catch (error) {
        if (launches === LAUNCHES || !this.running) throw error;
        await pause(LAUNCH_PAUSE_MS);
      }
    }
  }

  private async launch(): Promise<Browser> {
    const { desktop, profile, headless } = this.options;
    await freeProfile(profile);
    const browser = await Browser.launch({ desktop, profile, headless, switches: [...QUIET, CLEANS_WHEN_ASKED] });
    try {
      await this.prepare(browser);
    } catch (error) {
      await browser.close(); // it would keep the profile from the next one
      throw error;
    }
    browser.once('exit', (exit) => {
      if (!this.running) return;
      this.running = null;
      this.options.onExit(exit);
    });
    return browser;
  }

  private async prepare(browser: Browser): Promise<void> {
    const { session } = browser;
    session.on('Target.attachedToTarget', ({ sessionId, targetInfo }) =>
      this.sort(targetInfo, { browser, session: browser.devTools.session(sessionId), targetId: targetInfo.targetId }),
    );
    await session.send('Browser.grantPermissions', { permissions: [] });
    await session.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'page' }],
    });
    this.extension = await openExtension(browser, ['tabs']);
    this.extension.on('Runtime.bindingCalled', ({ payload }) => this.options.onNote(JSON.parse(payload)));
    await this.extension.send('Runtime.enable');
    await this.extension.send('Runtime.addBinding', { name: 'windowNote' });
    await this.extension.send('Runtime.evaluate', { expression: REPORT_WINDOWS });
  }

  private sort(target: Protocol.Target.TargetInfo, page: Attached): void {
    const mark = [...this.expected.keys()].find((known) => target.url.includes(known));
    if (mark) {
      this.expected.get(mark)!(page);
      this.expected.delete(mark);
    } else if (target.openerId) {
      this.options.onPopup(target.openerId, page);
    } else {
      page.browser.session.tell('Target.closeTarget', { targetId: target.targetId });
    }
  }
}
