/*
 * Subscribes to a window's events and writes a log line for each, starting with a tag that holds
 * the window's id so that several windows can be told apart. Failed loads and lost render
 * processes are logged twice: as one readable line on the console, and in the main log with their
 * details as an object.
 */
import type { DesktopWindow } from '../platform/DesktopPlatform.ts';
import { appendMainLog, logMainWarn } from './mainLog.ts';

/** Tells what happens to a window on the console; failures are kept in the main log too. */
export function logWindowLifecycle(window: DesktopWindow): void {
  const tag = `[Desktop Window ${window.id}]`;
  for (const event of ['ready-to-show', 'show', 'focus', 'blur', 'responsive'] as const) {
    window.on(event, () => console.info(tag, event));
  }
  window.on('unresponsive', () => console.warn(tag, 'unresponsive'));
  window.on('closed', () => logMainWarn(`${tag} closed`));
  window.on('load-started', () => console.info(tag, 'did-start-loading'));
  window.on('loaded', () => console.info(tag, 'did-finish-load', window.url));
  window.on('load-failed', ({ code, description, url }) => {
    console.error(tag, `did-fail-load code=${code} desc=${description} url=${url} mainFrame=true`);
    const details = { errorCode: code, errorDescription: description, validatedURL: url, isMainFrame: true };
    appendMainLog('ERROR', `${tag} did-fail-load`, details);
  });
  // An exit code of 0 is kept as it is; n/a appears only when the event brings none.
  window.on('gone', ({ reason, exitCode = 'n/a' }) => {
    console.error(tag, `render-process-gone reason=${reason} exitCode=${exitCode}`);
    appendMainLog('ERROR', `${tag} render-process-gone`, { reason, exitCode });
  });
}
