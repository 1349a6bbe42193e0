import { type Attached, Browser } from '../browser/Browser.ts';
import type { Worker } from '../ProcessMeter.ts';
import { Loudspeaker } from './Loudspeaker.ts';

export const PAINTER_SWITCHES = [
  '--enable-blink-features=CanvasDrawElement',
  // Moves that the browser would leave to its compositor never reach the picture; the first one ends the page.
  '--disable-blink-features=CompositeClipPathAnimation,CompositeBGColorAnimation',
];

/** The browser that paints pages nobody sees. It is never the one with the windows: either may fail alone. */
export class PainterBrowser {
  private readonly name: string;
  private readonly onExit: (exit: { exitCode?: number; signal?: string }) => void;
  private running: Promise<Browser> | null = null;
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

  async setAudible(url: string, audible: boolean): Promise<void> {
    await this.loudspeaker?.setAudible(url, audible);
  }

  async processes(): Promise<Worker[]> {
    return (await this.running)?.processes() ?? [];
  }

  async close(): Promise<void> {
    const running = this.running;
    this.running = null;
    await running?.then((browser) => browser.close()).catch(() => {});
  }

  private async launch(): Promise<Browser> {
    const browser = await Browser.launch({
      desktop: this.name,
      headless: true,
      switches: PAINTER_SWITCHES,
    });
    browser.once('exit', (exit) => {
      if (!this.running) return;
      this.running = null;
      this.onExit(exit);
    });
    await browser.session.send('Browser.grantPermissions', { permissions: [] });
    this.loudspeaker = await Loudspeaker.open(browser).catch((error: Error) => {
      console.warn('[Platform] Painted pages cannot be muted:', error.message);
      return undefined;
    });
    return browser;
  }
}
