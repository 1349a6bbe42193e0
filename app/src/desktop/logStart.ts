/*
 * Writes the opening entries of the main log: process details first, then what the platform
 * offers, and a warning if hardware acceleration is switched off.
 */
import type { DesktopPlatform } from '../platform/DesktopPlatform.ts';
import { logMainInfo, logMainWarn } from './mainLog.ts';
import { isInstalledBuild } from './startRecovery.ts';

/** The first lines of a run: what runs where. */
export function logStart({ hasScreen, keyStore }: DesktopPlatform): void {
  const { pid, platform, execPath } = process;
  const details = { pid, packaged: isInstalledBuild, platform, cwd: process.cwd(), execPath };
  logMainInfo('[Desktop] Main process bootstrap', details);
  logMainInfo('[Desktop] Platform ready', { screen: hasScreen, keyStore: keyStore.available() });
  // Only the exact text "true" counts. This reports the setting and changes nothing itself.
  if (process.env.TORVA_DISABLE_HARDWARE_ACCELERATION === 'true') {
    logMainWarn('[Desktop] Hardware acceleration disabled by TORVA_DISABLE_HARDWARE_ACCELERATION');
  }
}
