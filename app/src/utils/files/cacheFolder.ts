import { homedir } from 'node:os';
import { join, resolve } from 'node:path';

/** Where this computer keeps what can be made again at any time. */
export function cacheFolder(name: string): string {
  const { LOCALAPPDATA, XDG_CACHE_HOME } = process.env;
  if (process.platform === 'darwin') return join(homedir(), 'Library/Caches/Torva Studio', name);
  if (process.platform === 'win32') {
    return resolve(LOCALAPPDATA || join(homedir(), 'AppData/Local'), 'Torva Studio/Cache', name);
  }
  return resolve(XDG_CACHE_HOME || join(homedir(), '.cache'), 'torva-studio', name);
}
