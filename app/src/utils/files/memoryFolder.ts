import { statfsSync } from 'node:fs';
import { tmpdir } from 'node:os';

/** Linux keeps the files of this folder in memory. Containers often have it, but hardly any room in it. */
export const SHARED_MEMORY = '/dev/shm';
/** Twice what the pictures of every output and the browsers take there. */
const ROOM_BYTES = 512 * 1024 * 1024;

/** The folder for large files that nobody keeps: in memory where there is room for them. */
export function memoryFolder(): string {
  return freeBytes(SHARED_MEMORY) >= ROOM_BYTES ? SHARED_MEMORY : tmpdir();
}

function freeBytes(folder: string): number {
  try {
    const { bavail, bsize } = statfsSync(folder);
    return bavail * bsize;
  } catch {
    return 0; // other systems have none
  }
}
