import type { DesktopWindow } from '../platform/DesktopPlatform.ts';
import { messageOf } from '../utils/errors.ts';

const RELOAD_MS = 1000;

/** A page whose process died comes back by itself: its operator is on air. */
export function reloadWhenGone(window: DesktopWindow, mayReload = () => true): void {
  const reload = () => {
    if (window.destroyed || !mayReload()) return;
    window.load(window.url).catch((error) => console.error('[Desktop] Could not reload:', messageOf(error)));
  };
  window.on('gone', () => setTimeout(reload, RELOAD_MS));
}
