import { mkdtempSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { memoryFolder, SHARED_MEMORY } from '../../utils/files/memoryFolder.ts';

const inUse = new Set<string>();

/** In memory, where there is room. What a killed run of the same desktop left behind goes first. */
export async function openTemporaryFolder(desktop: string): Promise<string> {
  const name = `torva-${desktop}.`; // which no other desktop’s begins with
  await Promise.all([SHARED_MEMORY, tmpdir()].map((parent) => removeLeftovers(parent, name)));
  const folder = mkdtempSync(path.join(memoryFolder(), name)); // at once, or a browser that starts just now would take it for a leftover
  inUse.add(folder);
  return folder;
}

async function removeLeftovers(parent: string, name: string): Promise<void> {
  const found = await readdir(parent).catch(() => []); // not every system has shared memory
  const folders = found.filter((entry) => entry.startsWith(name)).map((entry) => path.join(parent, entry));
  await Promise.all(folders.filter((folder) => !inUse.has(folder)).map(removeFolder));
}

/** Whatever resists is left to the next start. */
export async function removeFolder(folder: string): Promise<void> {
  await rm(folder, { recursive: true, force: true, maxRetries: 5 }).catch(() => {});
}
