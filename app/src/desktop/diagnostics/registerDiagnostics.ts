/*
 * Joins the diagnostic log, the terminal window and the requests of the pages. A new entry goes to
 * the log first and, unless it is a repeat, on to the windows that are open. Each request is
 * checked against its sender before it does anything: some are open to the controller and the
 * terminal, others to one of them only.
 */
import { join } from 'node:path';
import type { DesktopEvents } from '../../../shared/desktop.ts';
import type { DiagnosticEntry } from '../../../shared/diagnostics.ts';
import { config } from '../../config/index.ts';
import type { DesktopPlatform, DesktopWindow, PageBridge, Sender } from '../../platform/DesktopPlatform.ts';
import { ServiceError } from '../../utils/errors.ts';
import { DiagnosticLog } from './DiagnosticLog.ts';
import { TerminalWindow } from './TerminalWindow.ts';

export interface DiagnosticsShell {
  readonly platform: DesktopPlatform;
  readonly bridge: PageBridge;
  controllerWindow(): DesktopWindow | null;
  /** Throws unless the page is the controller. */
  assertTrustedLocalControllerIpc(from: Sender): void;
  attachWindowLifecycleLogging(window: DesktopWindow): void;
}

export interface Diagnostics {
  /** Stores an entry and shows it to the operator; null when it repeats one of a moment ago. */
  appendDiagnosticEntry(input: unknown): DiagnosticEntry | null;
}

/** Keeps what the operator should know about, shows it as it comes, and answers the pages that ask for it. */
export function registerDiagnostics(shell: DiagnosticsShell): Diagnostics {
  // Taken off the shell and called without it, so the shell's function must not depend on `this`.
  const { platform, assertTrustedLocalControllerIpc: assertController } = shell;
  const log = new DiagnosticLog(join(config.paths.data, 'diagnostic-terminal.jsonl'));
  const terminal = new TerminalWindow(shell);
  // Loading replaces the list in memory, so it has to come before the first entry is appended.
  log.loadDiagnosticEntries();

  const assertTrustedDiagnosticIpc = (from: Sender) => {
    // The terminal is let through first; anyone else must pass the controller's check, which
    // throws.
    if (!terminal.isFrom(from)) assertController(from);
  };

  function sendDiagnosticRendererEvent<Channel extends keyof DesktopEvents>(
    channel: Channel,
    ...values: DesktopEvents[Channel]
  ): void {
    // Both windows are looked up at each send, since either may be missing or already destroyed by
    // then.
    for (const window of [shell.controllerWindow(), terminal.window]) {
      if (window && !window.destroyed) window.send(channel, ...values);
    }
  }

  function appendDiagnosticEntry(input: unknown): DiagnosticEntry | null {
    const entry = log.appendDiagnosticEntry(input);
    // A repeat is neither stored nor sent, so the windows show the same entries as the log.
    if (entry) sendDiagnosticRendererEvent('diagnostics:entry', entry);
    return entry;
  }

  platform.handle('diagnostics:get-entries', (from) => {
    assertTrustedDiagnosticIpc(from);
    return log.getEntries();
  });
  platform.handle('diagnostics:report', (from, entry) => {
    // The terminal may read and clear, but not report.
    assertController(from);
    return { success: true, entry: appendDiagnosticEntry(entry) };
  });
  platform.handle('diagnostics:clear', (from) => {
    assertTrustedDiagnosticIpc(from);
    log.clear();
    // The window that asked gets this event as well, so both can empty their lists in the same
    // way.
    sendDiagnosticRendererEvent('diagnostics:entries-cleared');
    return { success: true };
  });
  platform.handle('diagnostics:open-window', (from) => {
    assertController(from);
    terminal.open();
    return { success: true };
  });
  platform.handle('diagnostics:set-always-on-top', (from) => {
    // Here even the controller is refused.
    if (!terminal.isFrom(from)) {
      throw new ServiceError('Always-on-top can only be changed by the Diagnostic Terminal window.', {
        code: 'TORVA_UNTRUSTED_IPC',
      });
    }
    return { success: true, alwaysOnTop: false }; // no window of an installed browser stays above the others
  });

  return { appendDiagnosticEntry };
}
