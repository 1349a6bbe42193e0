/*
 * Serves media from a folder on this computer or a mounted share. Every path from a caller is
 * first held against the root by its text; the file helpers then resolve links and do the work on
 * disk. What adds or moves files also has the folder validated beforehand, so that nothing is
 * created where a share is missing. Nothing is remembered between calls: each listing walks the
 * disk again.
 */
import { join } from 'node:path';
import type { MediaClip } from '../../../../shared/media.ts';
import { refusal } from '../../../utils/errors.ts';
import { inside } from '../../../utils/files/paths.ts';
import { validateLocalFolder } from '../../switchers/locations.ts';
import type { TricasterConnection } from '../../switchers/TricasterConnectionService.ts';
import { contentsForListing } from '../contents.ts';
import { askFiles } from '../fileCalls.ts';
import { listedClip } from '../listedClip.ts';
import { buildStableMediaId } from '../mediaId.ts';
import { basename, inferMediaType } from '../mediaPaths.ts';
import { confirmedSize, deleteMedia, makeCollection, moveFile, openFile, placeFile } from './folderFiles.ts';
import { type FoundFile, listFolder, nameBelow, onDisk } from './folderListing.ts';
import type { ListingOptions, MediaSource } from './MediaSource.ts';
import type { SourceFolder } from './SourceFolder.ts';

const OUTSIDE = 'Media path is outside the selected local folder';
const MISSING = 'Media file no longer exists in the Media Library';
const UNREACHABLE = 'Could not access the Local Storage file';

/** A folder of this computer, or a share that it has mounted. */
export const localFolder: MediaSource = {
  async list(connection, options = {}) {
    await askFiles(connection.url, () => validateLocalFolder(connection.url));
    const found = await listFolder({ root: connection.url }, (file) => clipAt(connection, file, options));
    // Every clip comes from a file whose data was just read from the disk, so none is left
    // unverified.
    return { ...found, unverifiedPaths: [] };
  },

  async open({ url }, mediaPath) {
    const named = mediaPath.trim();
    if (!named) return null;
    // This judges the text of the path only. A link inside the root that leads out passes here and
    // is refused by `openFile`, with the same words.
    const path = pathBelow(url, named);
    if (!path) throw refusal(OUTSIDE, 403);
    return openFile({ root: url }, path, OUTSIDE);
  },

  async place(connection, media) {
    // The announced size can be given back as it is, because `placeFile` throws unless the copy
    // has exactly that many bytes.
    return placedAt(await placeFile(await folderOf(connection), media), media.size);
  },

  async move(connection, mediaPath, collection) {
    // Opening first brings the refusals for paths outside and for missing files, and the size that
    // the answer needs.
    const file = await localFolder.open(connection, mediaPath);
    if (!file) throw refusal(MISSING, 404);
    const path = await moveFile(await folderOf(connection), file.path, collection);
    return path === null ? null : placedAt(path, file.size);
  },

  async delete({ url }, mediaPath) {
    const path = pathBelow(url, mediaPath);
    if (!path) throw refusal(UNREACHABLE, 502);
    await deleteMedia({ root: url }, path, UNREACHABLE);
  },

  async createCollection(connection, collection) {
    // Gives nothing back: a collection is a plain folder here and has no id.
    await makeCollection(await folderOf(connection), collection);
  },

  async confirm(connection, { path, size }) {
    const file = await localFolder.open(connection, path);
    // A known size of null or 0 is not compared; the size found on disk is then the answer.
    return placedAt(path, confirmedSize(path, file, size));
  },
};

/**
 * Library paths use `/`, so on Windows `News/a.mp4` becomes `News\a.mp4` before it is compared
 * with the root.
 */
const pathBelow = (root: string, mediaPath: string) =>
  inside(root, process.platform === 'win32' ? mediaPath.replaceAll('/', '\\') : mediaPath);

const placedAt = (path: string, size: number) => ({ path, name: basename(path), size });

/** The folder, which must be there: files are never put where a missing share would be. */
const folderOf = async ({ url }: TricasterConnection): Promise<SourceFolder> => ({
  root: await askFiles(url, () => validateLocalFolder(url)),
});

/**
 * The virtual folder is the clip's parent as seen from the root: `News/2024/a.mp4` gives
 * `News/2024`, and a file on top gives an empty string.
 */
async function clipAt(
  connection: TricasterConnection,
  { path, index, found }: FoundFile,
  { includeDurations }: ListingOptions,
): Promise<MediaClip> {
  const version = { path, input: path, size: found.size, changedAt: found.mtime };
  // Looking into files is slow, so it happens only on request, and never for images.
  const contents = includeDurations && inferMediaType(path) !== 'image' ? await contentsForListing(version) : null;
  return listedClip(connection, path, index, {
    sourceType: 'local_folder',
    source: 'local_folder',
    mediaId: buildStableMediaId({ path, size: found.size }),
    duration: contents?.seconds ?? null,
    ...onDisk(found),
    virtualFolder: nameBelow(connection.url, join(path, '..')),
  });
}
