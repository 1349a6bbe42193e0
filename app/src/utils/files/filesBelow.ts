import { type Dirent, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { codeOf } from '../errors.ts';

/**
 * Every file below a folder, in code-unit order; what `skips` names is left out whole. Folders are read one by one
 * with room for other work in between, which costs a tenth of asking the thread pool for each.
 */
export async function filesBelow(folder: string, skips: (name: string) => boolean): Promise<string[]> {
  const files: string[] = [];
  const open = [folder];
  for (let current = open.pop(); current !== undefined; current = open.pop()) {
    for (const entry of entriesOf(current)) {
      if (skips(entry.name)) continue;
      if (entry.isDirectory()) open.push(join(current, entry.name));
      else if (entry.isFile()) files.push(join(current, entry.name));
    }
    await setImmediate();
  }
  return files.sort();
}

export const namesIn = (folder: string): string[] => entriesOf(folder).map(({ name }) => name);

/** The entries of a folder in a stable order; none when it is missing. */
export function entriesOf(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true }).sort((a, b) => (a.name < b.name ? -1 : 1));
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return [];
    throw error;
  }
}
