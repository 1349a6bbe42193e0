import { existsSync, rmSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { type Attached, Browser } from '../browser/Browser.ts';
import type { Worker } from '../ProcessMeter.ts';
import { Loudspeaker } from './Loudspeaker.ts';

// The pictures live in the profile: in memory where the system has such a folder.
const MEMORY = existsSync('/dev/shm') ? '/dev/shm' : tmpdir();

/** The browser that paints pages nobody sees. It is never the one with the windows: either may fail alone. */
export class PainterBrowser {
  readonly profile: string;
  private readonly onExit: (exit: { exitCode?: number; signal?: string }) => void;
  private running: Promise<Browser> | null = null;
  private loudspeaker: Loudspeaker | undefined;

  /** The name keeps apart what runs at the same time; what a killed run of that name left behind is removed. */
  constructor(name: string, onExit: PainterBrowser['onExit']) {
    this.profile = path.join(MEMORY, `torva-painter-${name}`);
    this.onExit = onExit;
  }

  async openPage(width: number, height: number): Promise<Attached> {
    const browser = await this.start();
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
    if (!running) return;
    await running.then((browser) => browser.close()).catch(() => {});
    await this.clear();
    process.off('exit', this.clearAtExit);
  }

  private start(): Promise<Browser> {
    this.running ??= this.launch();
    return this.running;
  }

  private async launch(): Promise<Browser> {
    try {
      await this.clear();
      process.off('exit', this.clearAtExit).on('exit', this.clearAtExit);
      const switches = ['--enable-blink-features=CanvasDrawElement'];
      const browser = await Browser.launch({ profile: this.profile, headless: true, switches });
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
    } catch (error) {
      this.running = null;
      throw error;
    }
  }

  /** The last act of a process that ends without closing: nothing of it stays in memory. */
  private readonly clearAtExit = () => rmSync(this.profile, { recursive: true, force: true });

  private clear(): Promise<void> {
    return rm(this.profile, { recursive: true, force: true, maxRetries: 5 });
  }
}
