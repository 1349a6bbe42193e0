import { existsSync, mkdtempSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';

const MEMORY = existsSync('/dev/shm') ? '/dev/shm' : tmpdir();
const inUse = new Set<string>();

/** In memory, where the system has such a folder. What a killed run of the same desktop left behind goes first. */
export async function openTemporaryFolder(desktop: string): Promise<string> {
  const prefix = path.join(MEMORY, `torva-${desktop}-`);
  const found = (await readdir(MEMORY)).map((name) => path.join(MEMORY, name));
  await Promise.all(found.filter((folder) => folder.startsWith(prefix) && !inUse.has(folder)).map(removeFolder));
  const folder = mkdtempSync(prefix); // at once, or a browser that starts just now would take it for a leftover
  inUse.add(folder);
  return folder;
}

/** Whatever resists is left to the next start. */
export async function removeFolder(folder: string): Promise<void> {
  await rm(folder, { recursive: true, force: true, maxRetries: 5 }).catch(() => {});
}
