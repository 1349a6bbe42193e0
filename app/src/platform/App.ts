/*
 * Leads the process from its signals or a call of `quit` to its exit. Listeners may first hold the
 * quit; after that everything is closed, `quit` is emitted and the process exits.
 */
import { EventEmitter } from 'node:events';
import type { AppEvents, DesktopApp, ProcessMetrics } from './DesktopPlatform.ts';
import { endWithin } from './endWithin.ts';
import { registerScheme } from './registerScheme.ts';
import { lockSingleInstance } from './singleInstance.ts';

/** For what is told at the very end, such as the last lines of the log. */
const LAST_MS = 2000;

/** The life of the desktop as a whole: one of it, and an orderly end. */
export class App extends EventEmitter<AppEvents> implements DesktopApp {
  readonly registerScheme = registerScheme;
  private readonly closeEverything: () => Promise<void>;
  private readonly measure: () => Promise<ProcessMetrics[]>;
  /**
   * Set once nobody has held the quit, so that a further signal during the closing doesn't start
   * it again. `isLeaving` comes earlier, with the first request, and makes a second instance get
   * false.
   */
  private ending = false;
  private isLeaving = false;

  constructor(closeEverything: () => Promise<void>, measure: () => Promise<ProcessMetrics[]>) {
    super();
    this.closeEverything = closeEverything;
    this.measure = measure;
    for (const signal of ['SIGINT', 'SIGHUP'] as const) process.on(signal, () => this.quit());
  }

  lockSingleInstance(folder: string, commandLine: string[]): Promise<boolean> {
    return lockSingleInstance(folder, commandLine, (other) => {
      if (!this.isLeaving) this.emit('second-instance', other);
      return !this.isLeaving;
    });
  }

  processMetrics(): Promise<ProcessMetrics[]> {
    return this.measure();
  }

  async quit(exitCode = 0): Promise<void> {
    if (this.ending) return;
    this.isLeaving = true;
    let held = false;
    // `emit` calls its listeners synchronously, so `held` is settled on the next line; a `hold`
    // called later changes nothing.
    this.emit('before-quit', () => {
      held = true;
    });
    if (held) return;
    this.ending = true;
    this.emit('will-quit');
    await this.closeEverything();
    this.emit('quit', exitCode);
    endWithin(LAST_MS);
    process.exit(exitCode);
  }
}
