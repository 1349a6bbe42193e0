import type { DesktopBridge } from '../../page-bridge.ts';

declare global {
  interface Window {
    /** Missing in a plain browser. */
    torvaDesktop?: DesktopBridge;
  }
}

export const desktop = window.torvaDesktop;

/**
 * Opens a page beside the controller, or brings it forward. Without an opener it has a thread of its own: what keeps one
 * of the two busy never stops the other. In a plain browser only its name finds it again.
 */
export function openBeside(address: string, name: string): void {
  if (desktop) window.open(address, '_blank', 'noopener');
  else window.open(address, name);
}

/** The clipboard needs a secure address; the desktop's doesn't. */
export async function copyText(text: string): Promise<void> {
  if (desktop) await desktop.copyText(text);
  else await navigator.clipboard.writeText(text);
}
