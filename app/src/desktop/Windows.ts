import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { config } from '../config/index.ts';
import type { DesktopPlatform, DesktopWindow, PageBridge } from '../platform/DesktopPlatform.ts';
import { messageOf } from '../utils/errors.ts';
import type { LocalServer } from './LocalServer.ts';
import { logMainWarn } from './mainLog.ts';
import type { WindowPolicy } from './policy.ts';
import { reloadWhenGone } from './reloadWhenGone.ts';
import { signedInSession } from './signedOut.ts';
import { StartRecovery } from './startRecovery.ts';
import { logWindowLifecycle } from './windowLog.ts';

const pause = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds));

const SPLASH_MIN_VISIBLE_MS = 5000;
const SPLASH_PATIENCE_MS = 5000;
/** When their browser hangs, outputs try for two minutes, and then again. They can do so behind the controller. */
const OUTPUTS_PATIENCE_MS = 15_000;
/** Longer than the recovery of an early close takes, so that one keeps the desktop running. */
const QUIT_AFTER_CLOSE_MS = 650;

const SPLASH_PAGE = pathToFileURL(join(config.paths.base, 'splash.html')).href;
export const SIGN_IN_PAGE = pathToFileURL(join(config.paths.base, 'web/sign-in.html')).href;

interface Surroundings {
  platform: DesktopPlatform;
  server: LocalServer;
  bridge: PageBridge;
  policy: WindowPolicy;
  localOrigins(): string[];
  isQuitting(): boolean;
  /** Settles when the outputs run or can't; never fails. */
  startOutputs(): Promise<unknown>;
  /** The controller's small pictures of the outputs; they rest while its window changes size. */
  previews: { markResizeActive(): void; clearResize(): void };
}

interface Splash {
  window: DesktopWindow;
  ready: Promise<void>;
  /** From when somebody can see it: until he has had time to read it. */
  read?: Promise<unknown>;
}

/** The two windows of a start: a splash while the system gets ready, then the controller or the sign-in page. */
export class Windows {
  controller: DesktopWindow | null = null;
  /** Why whoever is signed in didn't get to the controller; empty once he is there. */
  failure = '';
  private splash: Splash | null = null;
  private reveal: Promise<void> | null = null;
  private readonly recovery: StartRecovery;

  constructor(private readonly around: Surroundings) {
    this.recovery = new StartRecovery(this, around.isQuitting);
  }

  getControllerUrl(): string {
    return `http://127.0.0.1:${this.around.server.port}/controller`;
  }

  /** Opens both windows and lets the start run on. */
  createWindow(): void {
    this.splash ??= this.openSplash();
    this.openController();
    this.passStartGate().catch((error) => {
      console.error('[Desktop] Could not open the sign-in page:', messageOf(error));
    });
  }

  /** Brings forward what there is to see: the splash during a start, the controller after it. */
  focusMainWindow(): void {
    if (!this.controller) {
      if (!this.around.isQuitting()) this.createWindow();
      return;
    }
    (this.splash?.window ?? this.controller).show();
  }

  /** Takes whoever is signed in to the controller. The outputs get their time to start before anybody sees it. */
  async enter(): Promise<void> {
    try {
      await this.around.server.start();
      await this.controller?.allowMediaCapture(this.around.localOrigins());
      await this.loadMainWindow(this.getControllerUrl(), () =>
        Promise.race([this.around.startOutputs(), pause(OUTPUTS_PATIENCE_MS)]),
      );
      this.failure = '';
    } catch (error) {
      this.failure = messageOf(error);
      throw error;
    }
  }

  showSignInWindow(): Promise<boolean> {
    return this.loadMainWindow(SIGN_IN_PAGE);
  }

  private async passStartGate(): Promise<void> {
    if (signedInSession()) {
      try {
        await this.enter();
        return;
      } catch (error) {
        console.error('[Desktop] Could not open controller:', messageOf(error));
      }
    }
    await this.showSignInWindow();
  }

  private openSplash(): Splash {
    const window = this.around.platform.openWindow({ width: 520, height: 320, title: 'Torva Graphics', show: true });
    const splash: Splash = { window, ready: Promise.resolve() };
    splash.ready = new Promise((resolve) => {
      window.once('ready-to-show', () => {
        splash.read = pause(SPLASH_MIN_VISIBLE_MS);
        resolve();
      });
      window.once('closed', () => {
        if (this.splash === splash) this.splash = null;
        resolve();
      });
    });
    window.load(SPLASH_PAGE).catch((error) => {
      logMainWarn('[Desktop] Could not load splash screen', { message: messageOf(error) });
    });
    return splash;
  }

  private openController(): void {
    const { platform, bridge, policy, previews, isQuitting } = this.around;
    const window = platform.openWindow({ width: 1920, height: 1080, title: 'Torva Graphics', bridge, ...policy });
    this.controller = window;
    logWindowLifecycle(window);
    this.recovery.watch(window);
    reloadWhenGone(window, () => !this.recovery.acts);
    window.on('resize', () => previews.markResizeActive());
    window.once('closed', () => {
      this.controller = null;
      previews.clearResize();
      this.recovery.controllerClosed();
      if (process.platform === 'darwin') return;
      setTimeout(() => {
        if (!this.controller && !isQuitting()) platform.app.quit();
      }, QUIT_AFTER_CLOSE_MS);
    });
  }

  /** False when there is no window, or none any more. */
  private async loadMainWindow(url: string, beforeReveal?: () => Promise<unknown>): Promise<boolean> {
    const window = this.controller;
    if (!window) return false;
    try {
      await window.load(url);
    } catch (error) {
      if (!window.destroyed) throw error;
      console.warn('[Desktop] The window was closed while it loaded.');
      return false;
    }
    await beforeReveal?.();
    this.reveal ??= this.revealMainWindow().finally(() => {
      this.reveal = null;
    });
    return true;
  }

  /** Whoever has seen the splash has had time to read it; a splash that never comes holds nobody up. */
  private async revealMainWindow(): Promise<void> {
    const { splash } = this;
    if (splash) {
      await Promise.race([splash.ready, pause(SPLASH_PATIENCE_MS)]);
      if (this.splash) await splash.read;
      splash.window.destroy();
    }
    this.controller?.maximize();
    this.controller?.show();
  }
}
