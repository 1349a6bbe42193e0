/*
 * Ties together the browsers, windows, hidden pages and helper processes of one desktop and
 * reports their fate through `app`. Windows live in the `screen` browser and painted pages in
 * `painter`; both are told apart from other desktops by a name derived from the folder. Windows
 * and popups alike pass through `addWindow`, which keeps the set that notes, popups and restoring
 * rely on. When the window browser fails, the windows stay in that set and are reopened in a new
 * one.
 */
import type { ChildProcess } from 'node:child_process';
import { createHash } from 'node:crypto';
import path from 'node:path';
import { App } from './App.ts';
import type {
  DesktopPlatform,
  DesktopWindow,
  GuestBrowser,
  HelperOptions,
  KeyStore,
  PaintedPage,
  PaintedPageOptions,
  ProcessMetrics,
  WindowOptions,
} from './DesktopPlatform.ts';
import { WebBrowser } from './guest/WebBrowser.ts';
import { openKeyStore } from './keyStore.ts';
import { ProcessMeter, type Worker } from './ProcessMeter.ts';
import { HiddenPage } from './painter/HiddenPage.ts';
import { PainterBrowser } from './painter/PainterBrowser.ts';
import { startHelper } from './startHelper.ts';
import { chooseFolder, openWithSystem } from './system.ts';
import { BrowserWindow, type Neighbours } from './windows/BrowserWindow.ts';
import { Requests } from './windows/Requests.ts';
import { type OpenedWindow, WindowBrowser } from './windows/WindowBrowser.ts';

/**
 * The pause before each try to reopen a window; failed tries repeat at this pace without a limit.
 */
const REOPEN_MS = 500;

type Exit = { exitCode?: number; signal?: string };

/** The desktop on the browser that this computer has. What windows remember lies in the folder. */
export class Platform implements DesktopPlatform {
  readonly app = new App(
    () => this.close(),
    () => this.processMetrics(),
  );
  readonly keyStore: KeyStore;
  /**
   * False only on Linux with neither display variable set; the window browser then runs headless.
   */
  readonly hasScreen = process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
  readonly chooseFolder = chooseFolder;
  readonly openExternal = openWithSystem;
  readonly openFolder = openWithSystem;
  /** Keeps this desktop's browsers apart from those of another one. */
  private readonly name: string;
  /**
   * Fields are set up in the order written, so this must stay above `handle` and `listen`, which
   * read from it.
   */
  private readonly requests = new Requests();
  readonly handle = this.requests.handle;
  readonly listen = this.requests.listen;
  private readonly painter: PainterBrowser;
  private readonly screen: WindowBrowser;
  private readonly neighbours: Neighbours;
  private readonly open = new Set<BrowserWindow>();
  /** The latest try to give each window another browser. */
  private readonly returning = new WeakMap<BrowserWindow, NodeJS.Timeout>();
  private readonly painted = new Set<HiddenPage>();
  private readonly guests: GuestBrowser[] = [];
  private readonly helpers = new Map<ChildProcess, string>();
  private readonly meter = new ProcessMeter();

  /**
   * A constructor can't wait, so the key store is opened here first and handed over ready.
   */
  static async open(folder: string): Promise<Platform> {
    return new Platform(folder, await openKeyStore(folder));
  }

  private constructor(folder: string, keyStore: KeyStore) {
    this.keyStore = keyStore;
    // Resolving the path first gives a relative and an absolute spelling of the same folder the
    // same name. Sixteen hex digits keep 64 bits of the hash.
    this.name = createHash('sha256').update(path.resolve(folder)).digest('hex').slice(0, 16);
    this.painter = new PainterBrowser(this.name, (exit) => this.reportExit('painter', exit));
    this.screen = new WindowBrowser({
      desktop: this.name,
      profile: path.join(folder, 'browser'),
      headless: !this.hasScreen,
      onExit: (exit) => this.restoreWindows(exit),
      onNote: (note) => {
        for (const window of this.open) window.takeNote(note);
      },
      onPopup: (openerId, popup) => {
        // A popup is known only by the page that opened it, so the window owning that page is
        // looked up and decides about it.
        const opener = [...this.open].find((window) => window.owns(openerId));
        opener?.takePopup(popup);
      },
    });
    // Built after `screen`, since it takes the browser's reference at this moment. `adopt` leads
    // back to `addWindow`, so a popup is tracked like any other window.
    this.neighbours = {
      browser: this.screen,
      requests: this.requests,
      adopt: (popup, options) => this.addWindow(options, popup),
    };
  }

  openWindow(options: WindowOptions): DesktopWindow {
    return this.addWindow(options);
  }

  windows(): DesktopWindow[] {
    return [...this.open];
  }

  openPaintedPage(options: PaintedPageOptions): PaintedPage {
    const page = new HiddenPage(this.painter, options);
    this.painted.add(page);
    page.on('gone', (gone) => this.app.emit('page-gone', { ...gone, url: page.url }));
    page.once('closed', () => {
      this.painted.delete(page);
      this.reportLastClosed();
    });
    return page;
  }

  openGuestBrowser(mayConnect: (address: string, port: number) => boolean): GuestBrowser {
    const browser = new WebBrowser(this.name, mayConnect);
    this.guests.push(browser);
    return browser;
  }

  startHelper(script: URL, options: HelperOptions): ChildProcess {
    const helper = startHelper(script, options);
    this.helpers.set(helper, options.name);
    helper.once('exit', (exitCode, signal) => {
      this.helpers.delete(helper);
      // `killed` is set when this process has sent the helper a signal, so an intended end stays
      // quiet. A crash by a foreign signal has no exit code and leaves `killed` false, so it is
      // reported.
      if (exitCode === 0 || helper.killed) return;
      this.reportExit('helper', { exitCode: exitCode ?? undefined, signal: signal ?? undefined }, options.name);
    });
    return helper;
  }

  private addWindow(options: WindowOptions, popup?: OpenedWindow): BrowserWindow {
    const window = new BrowserWindow(this.neighbours, options, popup);
    this.open.add(window);
    window.on('gone', (gone) => this.app.emit('page-gone', { ...gone, url: window.url }));
    window.once('closed', () => {
      this.open.delete(window);
      this.reportLastClosed();
    });
    return window;
  }

  private reportLastClosed(): void {
    // Windows and painted pages count together. Callers delete their own entry first, or the last
    // one would still be counted.
    if (this.open.size === 0 && this.painted.size === 0) this.app.emit('all-windows-closed');
  }

  private reportExit(type: string, { exitCode, signal }: Exit, name?: string): void {
    // The signal is the reason if there is one: a helper ended by `SIGSEGV` reports that, one that
    // returns 1 reports `exited` with code 1.
    this.app.emit('child-gone', { type, reason: signal ?? 'exited', exitCode, name });
  }

  /** A browser that ends by itself has closed its windows; one that failed gets them back. */
  private restoreWindows(exit: Exit): void {
    if (exit.exitCode === 0) {
      // Closing a window removes it from this set, which a `Set` permits while it is being walked.
      for (const window of this.open) window.destroy();
      return;
    }
    this.reportExit('browser', exit);
    for (const window of this.open) this.reopen(window);
  }

  /** A later try takes the place of one that is under way: both would open a window. */
  private reopen(window: BrowserWindow): void {
    clearTimeout(this.returning.get(window));
    const latest = setTimeout(async () => {
      // The window may have been closed during the pause.
      if (window.destroyed) return;
      await window.reopen().catch(() => {
        // Clearing a timer can't stop a callback that already runs. An older try that fails late
        // finds another timer here and leaves the retrying to that one.
        if (this.returning.get(window) === latest) this.reopen(window);
      });
    }, REOPEN_MS);
    this.returning.set(window, latest);
  }

  private async processMetrics(): Promise<ProcessMetrics[]> {
    const browsers = await Promise.all([this.painter.processes(), this.screen.processes()]);
    const { user, system } = process.cpuUsage();
    // `cpuUsage` counts microseconds: 1,200,000 of user and 300,000 of system time make 1.5
    // seconds.
    const own: Worker = { pid: process.pid, type: 'main', cpuSeconds: (user + system) / 1e6 };
    // The working time of helpers isn't measured, and null makes the meter report their share as
    // null instead of 0. A helper that never got a process has pid 0.
    const helpers = [...this.helpers].map(([{ pid }, type]) => ({ pid: pid ?? 0, type, cpuSeconds: null }));
    return this.meter.measure([own, ...browsers.flat(), ...helpers]);
  }

  async close(): Promise<void> {
    // `disconnect` is meant for an open channel only, hence the check. Helpers and guest browsers
    // are not waited for, unlike the two browsers below.
    for (const helper of this.helpers.keys()) if (helper.connected) helper.disconnect();
    for (const guest of this.guests) guest.close();
    await Promise.all([this.painter.close(), this.screen.close()]);
  }
}
