import type { DesktopPlatform } from '../platform/DesktopPlatform.ts';
import { messageOf } from '../utils/errors.ts';

const TORVA_PROTOCOL = 'torva';

/** A `torva://` link and a second start do the same: they bring the running desktop forward. */
export function registerTorvaLinks({ app, hasScreen }: DesktopPlatform, focusMainWindow: () => void): void {
  app.on('second-instance', focusMainWindow);
  if (!hasScreen) return; // nobody clicks a link here
  app.registerScheme(TORVA_PROTOCOL, [process.execPath, process.argv[1]!]).catch((error) => {
    console.warn(`[Desktop] ${TORVA_PROTOCOL}:// links will not find the desktop:`, messageOf(error));
  });
}
