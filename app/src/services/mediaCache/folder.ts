/*
 * Lists and tidies the cache folder, telling whole copies from unfinished downloads by file name
 * alone. Both listings go through lookAt, which reads sizes and times in batches. Preparing the
 * folder removes partial files whose process no longer runs, and leaves those of running ones.
 */
import { chmod, lstat, mkdir, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { removeAbandoned, statIfThere } from '../../utils/files/onDisk.ts';
import { isRunning } from '../../utils/isRunning.ts';
import { keyIn } from './versions.ts';

/** A whole copy. */
export interface Entry {
  file: string;
  /** Of the medium that it is a version of. */
  key: string;
  size: number;
  /**
   * Clearing starts with the smallest value, so this decides which copy goes first.
   */
  mtimeMs: number;
}

/**
 * The digits are the id of the process that writes the file: ".part-412-" and 32 hex digits belong
 * to process 412.
 */
const PART = /^\.part-(\d+)-[\da-f]{32}$/;
const TEMPORARY = /\.json\.[\da-f]+\.tmp$/;
const LOOKED_AT_ONCE = 32;

/** Only the operator reads it, and what a process that was ended left half done goes. */
export async function prepareFolder(root: string): Promise<void> {
  await mkdir(root, { recursive: true, mode: 0o700 });
  // mkdir sets the mode only on folders it creates, so one that was already there needs this.
  if (process.platform !== 'win32') await chmod(root, 0o700);
  for (const name of await readdir(root)) {
    const [, owner] = PART.exec(name) ?? [];
    if (owner !== undefined && !isRunning(Number(owner))) await removeFile(join(root, name));
  }
  await removeAbandoned(root, TEMPORARY);
}

export async function entriesIn(root: string): Promise<Entry[]> {
  const files = await lookAt(root, (name) => keyIn(name) !== undefined);
  return files.map(({ name, ...found }) => ({ ...found, key: keyIn(name)! }));
}

/** The sizes of all downloads that aren't whole yet. */
export const partsIn = (root: string): Promise<Omit<Entry, 'key'>[]> => lookAt(root, (name) => PART.test(name));

async function lookAt(root: string, isMeant: (name: string) => boolean) {
  const names = (await readdir(root)).filter(isMeant);
  const files: (Omit<Entry, 'key'> & { name: string })[] = [];
  // Limits how many files are looked at together: 70 names go as 32, 32 and 6.
  for (let first = 0; first < names.length; first += LOOKED_AT_ONCE) {
    const looks = names.slice(first, first + LOOKED_AT_ONCE).map(async (name) => {
      const file = join(root, name);
      // With lstat a symbolic link doesn't count as a file, so it is left out.
      const found = await statIfThere(file, lstat);
      if (found?.isFile()) files.push({ name, file, size: found.size, mtimeMs: found.mtimeMs });
    });
    await Promise.all(looks);
  }
  return files;
}

export const removeFile = (path: string): Promise<void> => rm(path, { force: true });
