import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/**
 * Makes this process a desktop with a home, caches and a temporary folder of its own, which go with it. The folders are
 * decided when the settings load: whatever loads them is imported after this.
 */
export function ownHome(settings: Record<string, string> = {}): string {
  const home = mkdtempSync(join(tmpdir(), 'torva-home-'));
  process.once('exit', () => {
    try {
      rmSync(home, { recursive: true, force: true });
    } catch {
      // a process that this one started is still ending there, and leaves next to nothing
    }
  });
  const folders = ['HOME', 'APPDATA', 'LOCALAPPDATA', 'TMPDIR', 'TEMP', 'TMP'].map((name) => [name, home]);
  const caches = { XDG_CACHE_HOME: join(home, 'cache') };
  Object.assign(process.env, { TORVA_DESKTOP: 'true' }, Object.fromEntries(folders), caches, settings);
  return home;
}
