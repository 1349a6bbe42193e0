import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { mkdir } from 'node:fs/promises';
import type { Readable, Writable } from 'node:stream';
import type { Protocol } from 'devtools-protocol';
import { memoryFolder, SHARED_MEMORY } from '../../utils/files/memoryFolder.ts';
import { giveWay } from '../giveWay.ts';
import type { Worker } from '../ProcessMeter.ts';
import { DevTools, type DevToolsSession } from './DevTools.ts';
import { findBrowser } from './findBrowser.ts';
import { openTemporaryFolder, removeFolder } from './temporaryFolder.ts';

/** What no browser here does. */
const WITHOUT = [
  'Translate',
  'BackForwardCache', // a page from there would never tell that it has loaded
  // The address bar's suggestions are pages of their own. Each window would load them, for longer than its own page.
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
];

/** Colours that the operator has chosen for this computer. Viewers see those of the graphics. */
const OPERATORS_COLOURS = 'ForcedColors';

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

/**
 * Runs the browser once it is told to, and removes its temporary folder after it, even when this process is gone by
 * then. It ends the way the browser did, and lets go of the pipes, so that they close with the browser.
 */
const RUN_AND_CLEAR = `
read -r word <&3 || { rm -rf "$0"; exit; }
"$@" &
exec 3<&- 4>&-
wait $!
end=$?
trap '' TERM
kill -TERM 0 # its processes would write for a moment longer
kill -CONT 0 # and one that stands still would never end
rm -rf "$0" || { sleep 1; rm -rf "$0"; }
[ $end -gt 128 ] && kill -$((end - 128)) $$
exit $end`;

/** One that hangs is ended, so that whoever waits for it can start another one, or end the desktop. */
const LAUNCH_MS = 30_000;
const CLOSE_MS = 2000;
/** What its pages have stored in the last seconds is written only then; on a busy computer that takes long. */
const CLOSE_KEEPING_MS = 8000;
/** Working times are told in steps of this many seconds. */
const TICK = 0.005;
const ROUNDS = 10;
const MOMENT_OF_WORK = 'for (const end = performance.now() + 20; performance.now() < end; );';

export interface BrowserOptions {
  /** Keeps its temporary files apart from those of another desktop. */
  desktop: string;
  /** What it remembers. Without one it forgets everything when it ends. */
  profile?: string;
  headless: boolean;
  /** Its pages come to viewers. */
  isForViewers?: boolean;
  /**
   * It steps back for the outputs when the processor has too much to do. The operator's own can't: its window opens web
   * pages and sends cuts.
   */
  givesWay?: boolean;
  /**
   * It begins only then. Linux copies the map of all its memory for a process that starts another: with the outputs'
   * pictures in there, that holds them up for a third of a second. So this part is done at once.
   */
  when?: Promise<unknown>;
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
  private readonly closeMs: number;

  private constructor(child: ChildProcess, profile: string, temporary: string) {
    super();
    this.profile = profile;
    this.closeMs = profile === temporary ? CLOSE_MS : CLOSE_KEEPING_MS;
    this.child = child;
    this.devTools = new DevTools(child.stdio[3] as Writable, child.stdio[4] as Readable);
    this.session = this.devTools.browser;
    this.session.once('detached', () => {
      this.running = false;
    });
    this.exited = new Promise((resolve) => {
      child.once('close', async (exitCode, signal) => {
        await removeFolder(temporary);
        resolve();
        this.emit('exit', { exitCode: exitCode ?? undefined, signal: signal ?? undefined });
      });
    });
  }

  static async launch(options: BrowserOptions): Promise<Browser> {
    const { desktop, profile: kept, headless, isForViewers = false, givesWay = false, when, switches = [] } = options;
    const program = findBrowser();
    if (!program)
      throw new Error('No Chromium, Chrome, Edge or Brave found. Install one, or name it in TORVA_BROWSER.');
    const temporary = await openTemporaryFolder(desktop);
    const profile = kept ?? temporary;
    await mkdir(profile, { recursive: true, mode: 0o700 });
    // The last list that a browser is given holds alone, so there is only this one.
    const without = isForViewers ? [...WITHOUT, OPERATORS_COLOURS] : WITHOUT;
    const all = [...ALWAYS, `--disable-features=${without}`, ...switches, `--user-data-dir=${profile}`];
    if (process.env.TORVA_DISABLE_HARDWARE_ACCELERATION === 'true') all.push('--disable-gpu');
    // The browser's own processes share pictures too.
    if (memoryFolder() !== SHARED_MEMORY) all.push('--disable-dev-shm-usage');
    if (headless) all.push('--headless=new', '--hide-scrollbars');
    if (process.getuid?.() === 0) all.push('--no-sandbox', '--test-type'); // no sandbox for root, and no word about it
    const child = await start(program, all, { temporary, givesWay, when }).catch(async (error) => {
      await removeFolder(temporary);
      throw error;
    });
    const browser = new Browser(child, profile, temporary);
    const late = setTimeout(() => browser.kill(), LAUNCH_MS);
    await browser.session
      .send('Target.setDiscoverTargets', { discover: true })
      .catch(() => {
        throw new Error(`${program} does not start`);
      })
      .finally(() => clearTimeout(late));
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

  /**
   * The process of a page. The browser doesn't name it, but both sides tell how long it has worked.
   */
  async findPagePid(page: DevToolsSession): Promise<number | undefined> {
    await page.send('Performance.enable');
    let fitting = await this.processesThatWorkedLike(page);
    // Young pages may have worked alike: a moment's work of this one tells them apart.
    for (let round = 0; fitting.length !== 1 && round < ROUNDS; round += 1) {
      await page.send('Runtime.evaluate', { expression: MOMENT_OF_WORK });
      const again = await this.processesThatWorkedLike(page);
      const still = fitting.filter((pid) => again.includes(pid));
      fitting = still.length > 0 ? still : again;
    }
    return fitting.length === 1 ? fitting[0] : undefined;
  }

  private async processesThatWorkedLike(page: DevToolsSession): Promise<number[]> {
    const before = await this.session.send('SystemInfo.getProcessInfo');
    const { metrics } = await page.send('Performance.getMetrics');
    const after = await this.session.send('SystemInfo.getProcessInfo');
    const worked = metrics.find(({ name }) => name === 'ProcessTime')?.value ?? Number.NaN;
    const workedBefore = new Map(before.processInfo.map(({ id, cpuTime }) => [id, cpuTime]));
    const fitting = after.processInfo.filter(
      ({ type, id, cpuTime }) =>
        type === 'renderer' && worked <= cpuTime + TICK && worked >= (workedBefore.get(id) ?? 0) - TICK,
    );
    return fitting.map(({ id }) => id);
  }

  async processes(): Promise<Worker[]> {
    const { processInfo } = await this.session.send('SystemInfo.getProcessInfo');
    return processInfo.map(({ id, type, cpuTime }) => ({ pid: id, type, cpuSeconds: cpuTime }));
  }

  async close(): Promise<void> {
    this.session.tell('Browser.close');
    const late = setTimeout(() => this.kill(), this.closeMs);
    await this.exited;
    clearTimeout(late);
  }

  /** Ends it at once. What hangs in a driver may stay for ever, so its pages are told without waiting for that. */
  kill(): void {
    try {
      if (process.platform === 'win32') this.child.kill();
      else process.kill(-this.child.pid!, 'SIGKILL');
    } catch {
      // it has just ended
    }
    for (const pipe of this.child.stdio) pipe?.destroy();
  }
}

/** In a group of its own: Ctrl-C in the terminal must not take the browser away before the shell has closed. */
async function start(
  program: string,
  switches: string[],
  { temporary, givesWay, when }: { temporary: string; givesWay: boolean; when: Promise<unknown> | undefined },
): Promise<ChildProcess> {
  const options: SpawnOptions = { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'], detached: true };
  // Elsewhere the path would be too long for the browser's sockets.
  if (process.platform === 'linux') options.env = { ...process.env, TMPDIR: temporary };
  const hasShell = process.platform !== 'win32';
  if (!hasShell) await when;
  const child = hasShell
    ? spawn('sh', ['-c', RUN_AND_CLEAR, temporary, program, ...switches], options)
    : spawn(program, switches, options);
  if (child.pid && givesWay) giveWay(child.pid);
  await new Promise((resolve, reject) => child.once('spawn', resolve).once('error', reject));
  if (!hasShell) return child;
  const orders = child.stdio[3] as Writable;
  try {
    await when;
    if (child.exitCode !== null || child.signalCode !== null) throw new Error('It was ended before it began');
    orders.write('begin\n');
    return child;
  } catch (error) {
    orders.destroy();
    throw error;
  }
}
