import { randomBytes } from 'node:crypto';
import { readFileSync, renameSync, rmSync, type Stats, statSync, writeFileSync } from 'node:fs';
import { copyFile, link, readdir, rename, rm, stat, unlink, writeFile } from 'node:fs/promises';
import { basename, join, parse } from 'node:path';
import { codeOf, messageOf } from '../errors.ts';
import { parseForeignJson } from '../looseValues.ts';

type Content = string | NodeJS.ArrayBufferView;
interface ReplaceOptions {
  /** Readable by the owner alone, from its first byte on. */
  secret?: boolean;
}

const temporaryName = (path: string) => `${path}.${randomBytes(6).toString('hex')}.tmp`;
const modeOf = (options: ReplaceOptions) => ({ mode: options.secret ? 0o600 : 0o644, flag: 'wx' as const });

/** Replaces a file in one rename: readers see the old content or the new, never a part. */
export async function replaceFile(path: string, content: Content, options: ReplaceOptions = {}): Promise<void> {
  const temporary = temporaryName(path);
  try {
    await writeFile(temporary, content, modeOf(options));
    await rename(temporary, path);
  } catch (error) {
    await rm(temporary, { force: true });
    throw error;
  }
}

export function replaceFileSync(path: string, content: Content, options: ReplaceOptions = {}): void {
  const temporary = temporaryName(path);
  try {
    writeFileSync(temporary, content, modeOf(options));
    renameSync(temporary, path);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}

const LARGEST_JSON = 1024 * 1024;
const MOST_VALUES = 20_000;

/** The value of a JSON file that others wrote, and that is read again with every list it stands in. */
export function readForeignJson(path: string): unknown {
  if (statSync(path).size > LARGEST_JSON) throw new SyntaxError(`${basename(path)} is larger than 1 MB`);
  return parseForeignJson(readFileSync(path, 'utf8'), MOST_VALUES);
}

/** Whether a file stands there. What no file can be called, or what can't be looked at, is none. */
export function isFile(path: string): boolean {
  try {
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

const NOT_THERE = ['ENOENT', 'ENOTDIR', 'ENAMETOOLONG', 'ELOOP'];

/** Whether a call failed because there is no such file, or can't be one. */
export const isNotThere = (error: unknown): boolean => NOT_THERE.includes(codeOf(error) ?? '');

/** Nothing for what isn't there, or can't be. */
export async function statIfThere(path: string, look: (path: string) => Promise<Stats> = stat): Promise<Stats | null> {
  try {
    return await look(path);
  } catch (error) {
    if (isNotThere(error)) return null;
    throw error;
  }
}

/** What a file is called from now on that can't be read. */
export const asideNameOf = (path: string) => `${path}.broken-${new Date().toISOString().replace(/[:.]/g, '-')}`;

/** Moves a file that can't be read out of the way, beside its old place, and says where it went. */
export function setAside(path: string): string {
  const aside = asideNameOf(path);
  renameSync(path, aside);
  return aside;
}

const DAY_MS = 24 * 60 * 60_000;

/** Removes half files that a system left when it was ended in the middle. What somebody still writes is never so old. */
export async function removeAbandoned(folder: string, named: RegExp): Promise<void> {
  try {
    for (const name of await readdir(folder)) {
      if (!named.test(name)) continue;
      const path = join(folder, name);
      const found = await statIfThere(path);
      if (found && Date.now() - found.mtimeMs > DAY_MS) await rm(path, { force: true });
    }
  } catch (error) {
    if (!isNotThere(error)) console.warn(`[Files] Could not remove half files in ${folder}: ${messageOf(error)}`);
  }
}

/**
 * Moves a file into a folder under a name nobody has there yet: `clip.mov`, `clip (2).mov`, …
 * Two callers at once never get the same name. Gives the path it got.
 */
export async function placeNumbered(
  source: string,
  folder: string,
  name: string,
  mark = (number: number) => ` (${number})`,
): Promise<string> {
  const { name: stem, ext } = parse(name);
  for (let number = 1; ; number += 1) {
    const target = join(folder, number === 1 ? name : `${stem}${mark(number)}${ext}`);
    if (await movedExclusively(source, target)) return target;
  }
}

async function movedExclusively(source: string, target: string): Promise<boolean> {
  try {
    await link(source, target);
  } catch (error) {
    if (codeOf(error) === 'EEXIST') return false;
    return movedOntoPlaceholder(source, target);
  }
  try {
    await unlink(source);
    return true;
  } catch (error) {
    await rm(target, { force: true }); // somebody else has moved it meanwhile, or keeps it open
    throw error;
  }
}

/** Where a file can't have two names (shares, memory cards) or comes from another disk, an empty one holds its place. */
async function movedOntoPlaceholder(source: string, target: string): Promise<boolean> {
  try {
    await writeFile(target, '', { flag: 'wx' });
  } catch (error) {
    if (codeOf(error) === 'EEXIST') return false;
    throw error;
  }
  try {
    await moveOnto(source, target);
    return true;
  } catch (error) {
    await rm(target, { force: true });
    throw error;
  }
}

async function moveOnto(source: string, target: string): Promise<void> {
  try {
    await rename(source, target);
  } catch (error) {
    if (codeOf(error) !== 'EXDEV') throw error;
    const { dir, base } = parse(target);
    const whole = join(dir, `.${temporaryName(base)}`);
    try {
      await copyFile(source, whole);
      await rename(whole, target);
    } finally {
      await rm(whole, { force: true });
    }
    await rm(source);
  }
}
