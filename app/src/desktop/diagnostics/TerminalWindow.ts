/*
 * Opens one extra window on the local diagnostic page and holds on to it until it closes. The page
 * address is what gets loaded, the only address the window may navigate to, and half of what
 * isFrom() compares when a message comes in.
 */
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { config } from '../../config/index.ts';
import type { DesktopPlatform, DesktopWindow, PageBridge, Sender } from '../../platform/DesktopPlatform.ts';
import { messageOf } from '../../utils/errors.ts';
import { logMainWarn } from '../mainLog.ts';

const PAGE = pathToFileURL(join(config.paths.base, 'diagnostic-terminal.html')).href;

interface Shell {
  readonly platform: Pick<DesktopPlatform, 'openWindow'>;
  readonly bridge: PageBridge;
  attachWindowLifecycleLogging(window: DesktopWindow): void;
}

/** The diagnostics in a window of their own, beside the controller. */
export class TerminalWindow {
  window: DesktopWindow | null = null;

  constructor(private readonly shell: Shell) {}

  /**
   * Window and address must both match, so before the terminal is opened and after it is closed no
   * sender passes.
   */
  isFrom(from: Sender): boolean {
    return from.window === this.window && from.url === PAGE;
  }

  open(): void {
    if (this.window) {
      this.window.show();
      return;
    }
    const window = this.shell.platform.openWindow({
      width: 700,
      height: 760,
      aside: true, // the tallies are on the right
      title: 'Torva Diagnostic Terminal',
      show: true,
      bridge: this.shell.bridge,
      onOpenWindow: () => null,
      onNavigate: (url) => url === PAGE,
    });
    this.window = window;
    // While the reference is held, open() only shows the existing window; dropping it here lets
    // the next open() build a new one.
    window.once('closed', () => {
      this.window = null;
    });
    this.shell.attachWindowLifecycleLogging(window);
    window.load(PAGE).catch((error) => {
      logMainWarn('[Diagnostics] Could not open detached terminal', { message: messageOf(error) });
    });
  }
}
