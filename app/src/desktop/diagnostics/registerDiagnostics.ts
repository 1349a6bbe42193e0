import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { DesktopEvents } from '../../../shared/desktop.ts';
import type { DiagnosticEntry } from '../../../shared/diagnostics.ts';
import { config } from '../../config/index.ts';
import type { DesktopPlatform, DesktopWindow, PageBridge, Sender } from '../../platform/DesktopPlatform.ts';
import { messageOf, ServiceError } from '../../utils/errors.ts';
import { logMainWarn } from '../mainLog.ts';
import { DiagnosticLog } from './DiagnosticLog.ts';

const PAGE = pathToFileURL(join(config.paths.base, 'diagnostic-terminal.html')).href;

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
  const { platform, assertTrustedLocalControllerIpc: assertController } = shell;
  const log = new DiagnosticLog(join(config.paths.data, 'diagnostic-terminal.jsonl'));
  let diagnosticWindow: DesktopWindow | null = null;
  log.loadDiagnosticEntries();

  const isTerminal = (from: Sender) => from.window === diagnosticWindow && from.url === PAGE;
  const assertTrustedDiagnosticIpc = (from: Sender) => {
    if (!isTerminal(from)) assertController(from);
  };

  function sendDiagnosticRendererEvent<Channel extends keyof DesktopEvents>(
    channel: Channel,
    ...values: DesktopEvents[Channel]
  ): void {
    for (const window of [shell.controllerWindow(), diagnosticWindow]) {
      if (window && !window.destroyed) window.send(channel, ...values);
    }
  }

  function appendDiagnosticEntry(input: unknown): DiagnosticEntry | null {
    const entry = log.appendDiagnosticEntry(input);
    if (entry) sendDiagnosticRendererEvent('diagnostics:entry', entry);
    return entry;
  }

  function openDiagnosticWindow(): void {
    if (diagnosticWindow) {
      diagnosticWindow.show();
      return;
    }
    const window = platform.openWindow({
      width: 700,
      height: 760,
      aside: true, // the tallies are on the right
      title: 'Torva Diagnostic Terminal',
      show: true,
      bridge: shell.bridge,
      onOpenWindow: () => null,
      onNavigate: (url) => url === PAGE,
    });
    diagnosticWindow = window;
    window.once('closed', () => {
      diagnosticWindow = null;
    });
    shell.attachWindowLifecycleLogging(window);
    window.load(PAGE).catch((error) => {
      logMainWarn('[Diagnostics] Could not open detached terminal', { message: messageOf(error) });
    });
  }

  platform.handle('diagnostics:get-entries', (from) => {
    assertTrustedDiagnosticIpc(from);
    return log.getEntries();
  });
  platform.handle('diagnostics:report', (from, entry) => {
    assertController(from);
    return { success: true, entry: appendDiagnosticEntry(entry) };
  });
  platform.handle('diagnostics:clear', (from) => {
    assertTrustedDiagnosticIpc(from);
    log.clear();
    sendDiagnosticRendererEvent('diagnostics:entries-cleared');
    return { success: true };
  });
  platform.handle('diagnostics:open-window', (from) => {
    assertController(from);
    openDiagnosticWindow();
    return { success: true };
  });
  platform.handle('diagnostics:set-always-on-top', (from) => {
    if (!isTerminal(from)) {
      throw new ServiceError('Always-on-top can only be changed by the Diagnostic Terminal window.', {
        code: 'TORVA_UNTRUSTED_IPC',
      });
    }
    return { success: true, alwaysOnTop: false }; // no window of an installed browser stays above the others
  });

  return { appendDiagnosticEntry };
}
