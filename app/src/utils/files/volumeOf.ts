import { readFileSync } from 'node:fs';
import { parse, sep } from 'node:path';

const MOUNTS = '/proc/self/mountinfo';
const FRESH_MS = 5000;

let mounts: string[] = [];
let readAt = Number.NEGATIVE_INFINITY;

/**
 * The disk or share that a folder lies on, by its path alone: a share that is silent can't be asked. All folders of one
 * hang together.
 */
export function volumeOf(folder: string): string {
  if (process.platform === 'win32') return parse(folder).root.toLowerCase();
  if (process.platform === 'darwin') return /^\/Volumes\/[^/]+/.exec(folder)?.[0] ?? sep;
  if (performance.now() - readAt > FRESH_MS) readMounts();
  return volumeAmong(mounts, folder);
}

function readMounts(): void {
  readAt = performance.now();
  try {
    mounts = mountsIn(readFileSync(MOUNTS, 'utf8'));
  } catch {
    // without a free file handle, the last ones count
  }
}

/** The folders where Linux has mounted something; it writes spaces and the like as numbers. */
export const mountsIn = (mountinfo: string): string[] =>
  mountinfo
    .split('\n')
    .flatMap((line) => line.split(' ')[4] ?? [])
    .map((path) => path.replace(/\\(\d{3})/g, (_, code) => String.fromCharCode(Number.parseInt(code, 8))));

/** The innermost of them. */
export const volumeAmong = (folders: readonly string[], path: string): string =>
  folders.reduce(
    (nearest, folder) =>
      folder.length > nearest.length && `${path}${sep}`.startsWith(`${folder}${sep}`) ? folder : nearest,
    sep,
  );
