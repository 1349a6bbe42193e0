import { CLEANS_WHEN_ASKED } from '../../../shared/cleaning.ts';
import { type Attached, Browser, type BrowserEvents } from '../browser/Browser.ts';
import { Loudspeaker } from '../browser/Loudspeaker.ts';
import type { Worker } from '../ProcessMeter.ts';

export const PAINTER_SWITCHES = [
  CLEANS_WHEN_ASKED,
  '--enable-blink-features=CanvasDrawElement',
  // Moves that the browser would leave to its compositor never reach the picture; the first one ends the page.
  '--disable-blink-features=CompositeClipPathAnimation,CompositeBGColorAnimation',
];

const LOOK_MS = 2000;
/** Twenty seconds; a minute for the first picture of all. */
const SILENT_LOOKS = { atFirst: 30, later: 10 };

/** The browser that paints pages nobody sees. It is never the one with the windows: either may fail alone. */
export class PainterBrowser {
  private readonly name: string;
  private readonly onExit: (exit: BrowserEvents['exit'][0]) => void;
  /** Those that should paint. */
  readonly pages = new Set<object>();
  private running: Promise<Browser> | null = null;
  private current: Browser | null = null;
  /** How often it was looked at since the last picture came, and how often that may be. */
  private looks = 0;
  private patience = 0;
  private loudspeaker: Loudspeaker | undefined;

  /** The name keeps apart what runs at the same time. */
  constructor(name: string, onExit: PainterBrowser['onExit']) {
    this.name = name;
    this.onExit = onExit;
  }

  async openPage(width: number, height: number): Promise<Attached> {
    this.running ??= this.launch().catch((error) => {
      this.running = null;
      throw error;
    });
    const browser = await this.running;
    return browser.openPage({ url: 'about:blank', newWindow: true, width, height });
  }

  /** Told with each picture of any page. */
  painted(): void {
    this.looks = 0;
    this.patience = SILENT_LOOKS.later;
  }

  async setAudible(url: string, audible: boolean): Promise<void> {
    await this.loudspeaker?.setAudible(audible, url);
  }

  async processes(): Promise<Worker[]> {
    return (await this.running)?.processes() ?? [];
  }

  async close(): Promise<void> {
    const running = this.running;
    this.running = null;
    this.current = null;
    await running?.then((browser) => browser.close()).catch(() => {});
  }

  private async launch(): Promise<Browser> {
    const browser = await Browser.launch({
      desktop: this.name,
      headless: true,
      isForViewers: true,
      switches: PAINTER_SWITCHES,
    });
    this.current = browser;
    this.looks = 0;
    this.patience = SILENT_LOOKS.atFirst;
    const watch = setInterval(() => this.look(browser), LOOK_MS).unref();
    browser.once('exit', (exit) => {
      clearInterval(watch);
      this.ended(browser, exit);
    });
    await browser.session.send('Browser.grantPermissions', { permissions: [] });
    this.loudspeaker = await Loudspeaker.open(browser).catch((error: Error) => {
      console.warn('[Platform] Painted pages cannot be muted:', error.message);
      return undefined;
    });
    return browser;
  }

  /** While one page still paints, the fault of a silent one is its own. When none does, no new page would either. */
  private look(browser: Browser): void {
    if (this.current !== browser || this.pages.size === 0) return;
    this.looks += 1;
    if (this.looks < this.patience) return;
    console.warn('[Platform] No painted page gets a picture any more: their browser is ended');
    browser.kill();
    this.ended(browser, { signal: 'SIGKILL' });
  }

  private ended(browser: Browser, exit: BrowserEvents['exit'][0]): void {
    if (this.current !== browser) return;
    this.running = null;
    this.current = null;
    this.onExit(exit);
  }
}
