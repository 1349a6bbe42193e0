import { createHash, randomUUID } from 'node:crypto';
import { lstat, mkdir, realpath, rm, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { setTimeout } from 'node:timers/promises';
import { codeOf, refusal } from '../../../utils/errors.ts';
import { isNotThere, placeNumbered, removeAbandoned, statIfThere } from '../../../utils/files/onDisk.ts';
import { inside } from '../../../utils/files/paths.ts';
import { askFiles, callFiles, readMedia, writeMedia } from '../fileCalls.ts';
import { sanitizeMediaFileName } from '../mediaNames.ts';
import { inferMediaType } from '../mediaPaths.ts';
import { canBeListed } from './folderListing.ts';
import type { MediaFile, NewMedia } from './MediaSource.ts';
import type { SourceFolder } from './SourceFolder.ts';

/** A file that isn't whole yet. */
const HIDDEN = /^\.torva-[\da-f-]{36}$/;
const MOST_LOOKS = 20;
const LOOK_MS = 250;

/** A file below the root, or null when it isn't there. Links are never listed, and none leads out of the root. */
export async function openFile({ root }: SourceFolder, path: string, outside: string): Promise<MediaFile | null> {
  const found = await askFiles(root, () => statIfThere(path));
  if (!found?.isFile()) return null;
  if (!(await askFiles(root, () => staysInside(root, path)))) throw refusal(outside, 403);
  const { size, mtime: changedAt } = found;
  return {
    path,
    size,
    changedAt,
    input: path,
    read: (range) => readMedia(root, path, range),
    version: () => versionOf(root, path),
  };
}

async function versionOf(root: string, path: string): Promise<string> {
  const { dev, ino, size, mtimeNs, ctimeNs } = await askFiles(root, () => stat(path, { bigint: true }));
  const identity = [dev, ino, size, mtimeNs, ctimeNs].join(':');
  return `file-${createHash('sha256').update(identity).digest('hex')}`;
}

/** Copies a file into a collection and gives the path it got. Until it is whole it has a hidden name. */
export async function placeFile(source: SourceFolder, media: NewMedia): Promise<string> {
  const { root } = source;
  const folder = await makeCollection(source, media.collection);
  await callFiles(root, () => removeAbandoned(folder, HIDDEN));
  const hidden = join(folder, `.torva-${randomUUID()}`);
  try {
    const copy = writeMedia(root, hidden);
    await pipeline(media.read(), copy, { signal: media.signal });
    const size = copy.bytesWritten === media.size ? await sizeAt(source, hidden, media.size) : copy.bytesWritten;
    if (size !== media.size) {
      throw new Error(`Filesystem verification failed for ${folder}: expected ${media.size} bytes, found ${size}`);
    }
    return await callFiles(root, () => placeDashed(hidden, folder, sanitizeMediaFileName(media.name)));
  } catch (error) {
    // a source that is silent does it when it answers again
    await askFiles(root, () => rm(hidden, { force: true })).catch(() => {});
    throw codeOf(error) === 'ENOSPC' ? refusal('The media source is full', 507) : error;
  }
}

/** The size of a new file. Some shares tell it only after a while. */
async function sizeAt({ root }: SourceFolder, path: string, expected: number): Promise<number> {
  for (let attempt = 1; ; attempt += 1) {
    const { size } = await askFiles(root, () => stat(path));
    if (size === expected || attempt === MOST_LOOKS) return size;
    await setTimeout(LOOK_MS);
  }
}

/** Gives a file another collection, and the path it got there; null when it lies there already. */
export async function moveFile(source: SourceFolder, path: string, collection: string): Promise<string | null> {
  if (inferMediaType(path) === 'media') throw refusal('Only media files can be moved');
  const folder = await makeCollection(source, collection);
  const [from, to] = await askFiles(source.root, () => Promise.all([realpath(dirname(path)), realpath(folder)]));
  if (from === to) return null;
  return callFiles(source.root, () => placeDashed(path, folder, basename(path))).catch((error) => {
    throw codeOf(error) === 'ENOENT' ? refusal('Media file no longer exists', 404) : error;
  });
}

const NOT_DELETABLE = 'Selected media path is not a deletable file';

/** The same in a folder of which only media are listed: other files there are nobody's business. */
export async function deleteMedia(source: SourceFolder, path: string, unable: string): Promise<void> {
  if (!canBeListed(source.root, path)) throw refusal(NOT_DELETABLE);
  await deleteFile(source, path, unable);
}

export async function deleteFile({ root }: SourceFolder, path: string, unable: string): Promise<void> {
  const unreachable = () => refusal(unable, 502);
  const found = await askFiles(root, async () => {
    if (!(await staysInside(root, dirname(path)))) throw unreachable();
    return statIfThere(path, lstat);
  }).catch((error) => {
    throw codeOf(error) ? unreachable() : error;
  });
  if (!found) throw refusal('Media file no longer exists', 404);
  if (!found.isFile()) throw refusal(NOT_DELETABLE);
  await callFiles(root, () => rm(path));
  // others that have it open can keep a file of a share
  if (await askFiles(root, () => statIfThere(path, lstat)))
    throw new Error('Filesystem deletion could not be verified');
}

/** The size of a copy that the library knows; throws when it isn't the file that was registered. */
export function confirmedSize(path: string, file: MediaFile | null, known: number | null): number {
  if (inferMediaType(path) === 'media') throw new Error(`Shared media file has no supported file extension: ${path}`);
  if (!file) throw new Error(`Shared media file does not exist: ${path}`);
  if (file.size === 0) throw new Error(`Shared media path is not a readable file: ${path}`);
  if (!known || known === file.size) return file.size;
  throw new Error(`Shared media size verification failed for ${path}: expected ${known} bytes, found ${file.size}`);
}

/** It is too long, or a file has it already. */
const NO_FOLDER_NAME = ['ENAMETOOLONG', 'EEXIST', 'ENOTDIR'];

/** The folder of a collection, made when it isn't there. */
export const makeCollection = ({ root }: SourceFolder, collection: string): Promise<string> =>
  askFiles(root, async () => {
    const folder = collection ? inside(root, collection) : root;
    if (!folder || !(await staysInside(root, folder))) {
      throw refusal('Collection path escapes the Media Library', 403);
    }
    await mkdir(folder, { recursive: true });
    return folder;
  }).catch((error) => {
    throw NO_FOLDER_NAME.includes(codeOf(error) ?? '') ? refusal('Collection path is invalid') : error;
  });

/** Whether no link on the way to a path leads out of the root. What isn't there yet leads nowhere. */
export async function staysInside(root: string, path: string): Promise<boolean> {
  const [top, place] = await Promise.all([realpath(root), realpathOfExisting(path)]);
  return place === top || inside(top, place) !== null;
}

async function realpathOfExisting(path: string): Promise<string> {
  try {
    return await realpath(path);
  } catch (error) {
    if (!isNotThere(error) || dirname(path) === path) throw error;
    return realpathOfExisting(dirname(path));
  }
}

const placeDashed = (path: string, folder: string, name: string) =>
  placeNumbered(path, folder, name, (number) => `-${number}`);
