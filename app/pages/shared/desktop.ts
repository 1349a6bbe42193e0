import type { DesktopBridge } from '../../page-bridge.ts';

declare global {
  interface Window {
    /** Missing in a plain browser. */
    torvaDesktop?: DesktopBridge;
  }
}

export const desktop = window.torvaDesktop;

/** The clipboard needs a secure address; the desktop's doesn't. */
export async function copyText(text: string): Promise<void> {
  if (desktop) await desktop.copyText(text);
  else await navigator.clipboard.writeText(text);
}
