import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { config } from '../config/index.ts';
import type { DesktopWindow } from '../platform/DesktopPlatform.ts';
import { messageOf } from '../utils/errors.ts';
import { logMainError, logMainInfo, logMainWarn } from './mainLog.ts';

const GUARDED_MS = 30_000;
const MAX_FALLBACKS = 2;
const MAX_RECOVERIES = 3;
const RECOVERY_MS = 400;

/** A development run has its sources beside it. */
export const isInstalledBuild = !['..', '../..'].some((up) => existsSync(join(config.paths.base, up, 'tsconfig.json')));

interface Windows {
  controller: DesktopWindow | null;
  createWindow(): void;
  showSignInWindow(): Promise<unknown>;
}

/**
 * In the first half minute of an installed build the operator must see something: a page that fails gives way to the
 * sign-in page, and a controller that closes comes back. Both have an end, so that nothing goes round for ever.
 */
export class StartRecovery {
  private isStart = true;
  private fallbacks = 0;
  private closes = 0;

  constructor(
    private readonly windows: Windows,
    private readonly isQuitting: () => boolean,
    private readonly installed = isInstalledBuild,
  ) {
    const end = () => {
      this.isStart = false;
    };
    setTimeout(end, GUARDED_MS).unref();
  }

  watch(window: DesktopWindow): void {
    window.on('load-failed', (failure) => void this.fallBack('did-fail-load', failure));
    window.on('gone', (exit) => void this.fallBack('render-process-gone', exit));
  }

  /** Whether it still answers for the windows. */
  get acts(): boolean {
    return this.installed && this.isStart && !this.isQuitting();
  }

  private async fallBack(origin: string, details: object): Promise<void> {
    if (!this.acts || !this.windows.controller) return;
    const count = ++this.fallbacks;
    logMainWarn('[Desktop] Startup fallback requested', { origin, count, details });
    if (count > MAX_FALLBACKS) {
      logMainError('[Desktop] Startup fallback limit reached.');
      return;
    }
    try {
      await this.windows.showSignInWindow();
      logMainInfo('[Desktop] Startup fallback loaded the sign-in page');
    } catch (error) {
      logMainError('[Desktop] Failed loading startup fallback view.', { message: messageOf(error) });
    }
  }

  controllerClosed(): void {
    if (!this.acts) return;
    const count = ++this.closes;
    console.warn(`[Desktop] Unexpected startup window close detected (closed), recovery attempt ${count}.`);
    if (count > MAX_RECOVERIES) {
      console.error('[Desktop] Startup window recovery limit reached. Keeping app closed to avoid loop.');
      return;
    }
    setTimeout(() => {
      if (this.windows.controller || this.isQuitting()) return;
      console.warn('[Desktop] Recreating main window after unexpected startup close.');
      this.windows.createWindow();
    }, RECOVERY_MS);
  }
}
