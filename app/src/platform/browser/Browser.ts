import { type ChildProcess, spawn } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { mkdir } from 'node:fs/promises';
import type { Readable, Writable } from 'node:stream';
import type { Protocol } from 'devtools-protocol';
import type { Worker } from '../ProcessMeter.ts';
import { DevTools, type DevToolsSession } from './DevTools.ts';
import { findBrowser } from './findBrowser.ts';

const ALWAYS = [
  '--remote-debugging-pipe',
  '--enable-unsafe-extension-debugging', // lets the pipe load an extension, see extension.ts
  '--no-startup-window',
  '--no-first-run',
  '--no-default-browser-check',
  '--no-service-autorun',
  '--disable-sync',
  '--disable-component-update',
  '--disable-default-apps',
  '--disable-breakpad',
  '--disable-background-networking',
  '--disable-session-crashed-bubble',
  '--password-store=basic',
  '--use-mock-keychain',
  '--autoplay-policy=no-user-gesture-required',
  // Hidden pages must keep their video and frame clocks at full rate.
  '--disable-renderer-backgrounding',
  '--disable-background-timer-throttling',
  '--disable-backgrounding-occluded-windows',
];

const CLOSE_MS = 2000;
/** Working times are told in steps of this many seconds. */
const TICK = 0.005;

export interface BrowserOptions {
  profile: string;
  headless: boolean;
  switches?: string[];
}

export interface BrowserEvents {
  exit: [{ exitCode?: number; signal?: string }];
}

/** A page of a browser, with the conversation about it. */
export interface Attached {
  browser: Browser;
  session: DevToolsSession;
  targetId: string;
}

/** Ends a page that another one opened. The opener waits until the new page runs, so it runs for a moment, but nothing of it is fetched. */
export function refuse({ browser, session, targetId }: Attached): void {
  session.tell('Fetch.enable');
  session.tell('Runtime.runIfWaitingForDebugger');
  browser.session.tell('Target.closeTarget', { targetId });
}

/** One running browser. It ends with this process: its pipes close then. */
export class Browser extends EventEmitter<BrowserEvents> {
  readonly devTools: DevTools;
  readonly session: DevToolsSession;
  readonly profile: string;
  running = true;
  private readonly child: ChildProcess;
  private readonly exited: Promise<void>;

  private constructor(child: ChildProcess, profile: string) {
    super();
    this.profile = profile;
    this.child = child;
    this.devTools = new DevTools(child.stdio[3] as Writable, child.stdio[4] as Readable);
    this.session = this.devTools.browser;
    this.session.once('detached', () => {
      this.running = false;
    });
    this.exited = new Promise((resolve) => {
      child.once('close', (exitCode, signal) => {
        resolve();
        this.emit('exit', { exitCode: exitCode ?? undefined, signal: signal ?? undefined });
      });
    });
  }

  static async launch({ profile, headless, switches = [] }: BrowserOptions): Promise<Browser> {
    const program = findBrowser();
    if (!program)
      throw new Error('No Chromium, Chrome, Edge or Brave found. Install one, or name it in TORVA_BROWSER.');
    await mkdir(profile, { recursive: true, mode: 0o700 });
    const all = [...ALWAYS, ...switches, `--user-data-dir=${profile}`];
    if (process.env.TORVA_DISABLE_HARDWARE_ACCELERATION === 'true') all.push('--disable-gpu');
    if (headless) all.push('--headless=new', '--hide-scrollbars');
    if (process.getuid?.() === 0) all.push('--no-sandbox', '--test-type'); // no sandbox for root, and no word about it
    // A group of its own: Ctrl-C in the terminal must not take the browser away before the shell has closed.
    const child = spawn(program, all, { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'], detached: true });
    await new Promise((resolve, reject) => child.once('spawn', resolve).once('error', reject));
    const browser = new Browser(child, profile);
    await browser.session.send('Target.setDiscoverTargets', { discover: true });
    return browser;
  }

  async openPage(target: Protocol.Target.CreateTargetRequest): Promise<Attached> {
    const { targetId } = await this.session.send('Target.createTarget', target);
    return this.attach(targetId);
  }

  async attach(targetId: string): Promise<Attached> {
    const { sessionId } = await this.session.send('Target.attachToTarget', { targetId, flatten: true });
    return { browser: this, session: this.devTools.session(sessionId), targetId };
  }

  get pid(): number | undefined {
    return this.child.pid;
  }

  /**
   * The process of a page. The browser doesn't name it, but both sides tell how long it has worked; undefined while
   * two pages have worked equally long.
   */
  async findPagePid(page: DevToolsSession): Promise<number | undefined> {
    await page.send('Performance.enable');
    const before = await this.session.send('SystemInfo.getProcessInfo');
    const { metrics } = await page.send('Performance.getMetrics');
    const after = await this.session.send('SystemInfo.getProcessInfo');
    const worked = metrics.find(({ name }) => name === 'ProcessTime')?.value ?? Number.NaN;
    const workedBefore = new Map(before.processInfo.map(({ id, cpuTime }) => [id, cpuTime]));
    const fitting = after.processInfo.filter(
      ({ type, id, cpuTime }) =>
        type === 'renderer' && worked <= cpuTime + TICK && worked >= (workedBefore.get(id) ?? 0) - TICK,
    );
    return fitting.length === 1 ? fitting[0]!.id : undefined;
  }

  async processes(): Promise<Worker[]> {
    const { processInfo } = await this.session.send('SystemInfo.getProcessInfo');
    return processInfo.map(({ id, type, cpuTime }) => ({ pid: id, type, cpuSeconds: cpuTime }));
  }

  /** For the last moment of this process: the browser and all it started are gone at once. */
  kill(): void {
    if (this.child.exitCode !== null || this.child.signalCode !== null || !this.child.pid) return;
    if (process.platform === 'win32') this.child.kill();
    else process.kill(-this.child.pid, 'SIGKILL');
  }

  async close(): Promise<void> {
    this.session.tell('Browser.close');
    const late = setTimeout(() => this.child.kill('SIGKILL'), CLOSE_MS);
    await this.exited;
    clearTimeout(late);
  }
}
