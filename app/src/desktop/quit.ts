/*
 * Holds back the desktop's quit while its services close, and writes down what fails or ends on
 * the way. The first before-quit starts the cleanup against a clock; when either is through, quit
 * is called again and now passes. The recording half shares no state with this and only listens to
 * the app and the process.
 */
import { setTimeout as pause } from 'node:timers/promises';
import type { DesktopApp } from '../platform/DesktopPlatform.ts';
import { messageOf } from '../utils/errors.ts';
import { outliveTerminal } from '../utils/outliveTerminal.ts';
import { appendMainLog, flushMainLog, logMainError, logMainWarn } from './mainLog.ts';

const CLEANUP_MS = 5000;

interface Running {
  closeServer(): Promise<void>;
  stopRtmpBroadcastService(): Promise<void>;
  stopNdiService(): Promise<void>;
}

/** Holds the first quit until everything is closed in order, for five seconds at most. */
export function closeInOrder(app: DesktopApp, running: Running): { isQuitting(): boolean } {
  // Moves from none to running to done and never back, so the cleanup runs once.
  let cleanup: 'none' | 'running' | 'done' = 'none';

  async function cleanUp(): Promise<void> {
    // Begun first and awaited last, so the other two services stop while the server is still
    // closing. The catch is attached at once, because a failure during those waits would otherwise
    // count as an unhandled rejection.
    const serverClosed = running.closeServer().catch((error) => {
      console.warn('[Desktop] Failed to close local server cleanly:', messageOf(error));
    });
    await running.stopRtmpBroadcastService();
    await running.stopNdiService();
    await serverClosed;
  }

  app.on('before-quit', (hold) => {
    logMainWarn('[Desktop] before-quit');
    if (cleanup === 'done') return;
    hold();
    // A further quit during the cleanup is held as well, but starts no second one.
    if (cleanup === 'running') return;
    cleanup = 'running';
    // Without a ref the timer does not keep the process alive by itself.
    const late = pause(CLEANUP_MS, 'late', { ref: false });
    // cleanUp resolves to undefined, so 'late' can only mean that the clock won.
    Promise.race([cleanUp(), late]).then((end) => {
      if (end === 'late') logMainWarn('[Desktop] Shutdown cleanup timed out; forcing app exit');
      cleanup = 'done';
      app.quit();
    });
  });
  app.on('will-quit', () => logMainWarn('[Desktop] will-quit'));
  app.on('quit', (exitCode) => logMainWarn(`[Desktop] quit exitCode=${exitCode}`));
  app.on('all-windows-closed', () => {
    console.warn(`[Desktop] window-all-closed platform=${process.platform}`);
    // On macOS an application usually stays open without windows.
    if (process.platform !== 'darwin') app.quit();
  });
  // True from the first before-quit on, also after the cleanup is done.
  return { isQuitting: () => cleanup !== 'none' };
}

/** Output pages are addressed by the account's token, which opens them to anybody. */
const withoutToken = (url: string) => url.replace(/(\/[12]\/)[^/?]+/, '$1…');

/** Whatever fails under the desktop is told, and the desktop goes on. */
export function recordFailures(app: DesktopApp): void {
  outliveTerminal();
  const known = (values: object) => Object.entries(values).map(([name, value]) => `${name}=${value}`);
  const record = (what: string, details: object) => {
    console.error(`[Desktop] ${what}`, ...known(details));
    appendMainLog('ERROR', `[Desktop] ${what}`, details);
  };
  // The default fills in a missing exit code only; an empty address needs the || to become 'n/a'.
  app.on('page-gone', ({ reason, exitCode = 'n/a', url }) =>
    record('app render-process-gone', { reason, exitCode, url: withoutToken(url) || 'n/a' }),
  );
  app.on('child-gone', ({ type, reason, exitCode = 'n/a', name = 'n/a' }) =>
    record('child-process-gone', { type, reason, exitCode, name }),
  );
  // With a listener here Node does not end the process on an uncaught exception.
  process.on('uncaughtException', (error) => {
    console.error('[Desktop] uncaughtException:', error);
    appendMainLog('ERROR', '[Desktop] uncaughtException', { message: messageOf(error), stack: error?.stack ?? null });
  });
  process.on('unhandledRejection', (reason) =>
    logMainError('[Desktop] unhandledRejection', { reason: String(reason) }),
  );
  process.on('beforeExit', (code) => appendMainLog('WARN', '[Desktop] process beforeExit', { code }));
  // Node runs no asynchronous work after this event, so the log is flushed inside the handler.
  process.on('exit', (code) => {
    appendMainLog('WARN', '[Desktop] process exit', { code });
    flushMainLog();
  });
}
