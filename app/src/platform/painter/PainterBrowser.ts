import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { Browser } from '../browser/Browser.ts';
import type { Attached } from '../browser/PageContent.ts';

// The pictures live in the profile: in memory where the system has such a folder.
const MEMORY = existsSync('/dev/shm') ? '/dev/shm' : tmpdir();

/** The browser that paints pages nobody sees. It is never the one with the windows: either may fail alone. */
export class PainterBrowser {
  readonly profile: string;
  private readonly onExit: (exit: { exitCode?: number; signal?: string }) => void;
  private running: Promise<Browser> | null = null;

  /** The name keeps apart what runs at the same time; what a killed run of that name left behind is removed. */
  constructor(name: string, onExit: PainterBrowser['onExit']) {
    this.profile = path.join(MEMORY, `torva-painter-${name}`);
    this.onExit = onExit;
  }

  async openPage(width: number, height: number): Promise<Attached> {
    this.running ??= this.launch();
    const browser = await this.running;
    const { targetId } = await browser.session.send('Target.createTarget', {
      url: 'about:blank',
      newWindow: true,
      width,
      height,
    });
    const { sessionId } = await browser.session.send('Target.attachToTarget', { targetId, flatten: true });
    return { browser, session: browser.devTools.session(sessionId), targetId };
  }

  async close(): Promise<void> {
    const running = this.running;
    this.running = null;
    if (!running) return;
    await running.then((browser) => browser.close()).catch(() => {});
    await this.clear();
  }

  private async launch(): Promise<Browser> {
    try {
      await this.clear();
      const switches = ['--enable-blink-features=CanvasDrawElement'];
      const browser = await Browser.launch({ profile: this.profile, headless: true, switches });
      browser.once('exit', (exit) => {
        if (!this.running) return;
        this.running = null;
        this.onExit(exit);
      });
      await browser.session.send('Target.setDiscoverTargets', { discover: true });
      await browser.session.send('Browser.grantPermissions', { permissions: [] });
      return browser;
    } catch (error) {
      this.running = null;
      throw error;
    }
  }

  private clear(): Promise<void> {
    return rm(this.profile, { recursive: true, force: true, maxRetries: 5 });
  }
}
