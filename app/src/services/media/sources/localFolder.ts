import type { Dirent } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import type { MediaClip } from '../../../../shared/media.ts';
import { refusal } from '../../../utils/errors.ts';
import { inside } from '../../../utils/paths.ts';
import { validateLocalFolder } from '../../switchers/locations.ts';
import type { TricasterConnection } from '../../switchers/TricasterConnectionService.ts';
import { askFiles, callFiles } from '../fileCalls.ts';
import { mediaDurationOf } from '../mediaDuration.ts';
import { buildStableMediaId } from '../mediaId.ts';
import { basename, inferMediaType, stableClipId } from '../mediaPaths.ts';
import {
  confirmedSize,
  deleteFile,
  makeCollection,
  moveFile,
  openFile,
  placeFile,
  type SourceFolder,
} from './folderFiles.ts';
import { type ListingOptions, MEDIA_RESULT_LIMIT, type MediaSource } from './MediaSource.ts';

const OUTSIDE = 'Media path is outside the selected local folder';
const MISSING = 'Media file no longer exists in the Media Library';
const UNREACHABLE = 'Could not access the Local Storage file';
const MOST_FOLDERS = 1200;
/** So many files are examined before other work has its turn. */
const SLICE = 100;

const { compare } = new Intl.Collator(undefined, { sensitivity: 'base' });

/** A folder of this computer, or a share that it has mounted. */
export const localFolder: MediaSource = {
  async list(connection, options = {}) {
    await askFiles(connection.id, () => validateLocalFolder(connection.url));
    const { files, folders } = await walk(connection);
    const clips: MediaClip[] = [];
    for (let first = 0; first < files.length; first += SLICE) {
      const slice = files.slice(first, first + SLICE);
      const examined = slice.map((path, index) => clipAt(connection, path, first + index, options));
      clips.push(...(await Promise.all(examined)).filter((clip) => clip !== null));
      await setImmediate();
    }
    return { clips, folders, unverifiedPaths: [] };
  },

  async open({ id, url }, mediaPath) {
    const named = mediaPath.trim();
    if (!named) return null;
    const path = pathBelow(url, named);
    if (!path) throw refusal(OUTSIDE, 403);
    return openFile({ connectionId: id, root: url }, path, OUTSIDE);
  },

  async place(connection, media) {
    return placedAt(await placeFile(await folderOf(connection), media), media.size);
  },

  async move(connection, mediaPath, collection) {
    const file = await localFolder.open(connection, mediaPath);
    if (!file) throw refusal(MISSING, 404);
    const path = await moveFile(await folderOf(connection), file.path, collection);
    return path === null ? null : placedAt(path, file.size);
  },

  async delete({ id, url }, mediaPath) {
    const path = pathBelow(url, mediaPath);
    if (!path) throw refusal(UNREACHABLE, 502);
    await deleteFile({ connectionId: id, root: url }, path, UNREACHABLE);
  },

  async createCollection(connection, collection) {
    await makeCollection(await folderOf(connection), collection);
  },

  async confirm(connection, { path, size }) {
    const file = await localFolder.open(connection, path);
    return placedAt(path, confirmedSize(path, file, size));
  },
};

const pathBelow = (root: string, mediaPath: string) =>
  inside(root, process.platform === 'win32' ? mediaPath.replaceAll('/', '\\') : mediaPath);

const placedAt = (path: string, size: number) => ({ path, name: basename(path), size });

/** The folder, which must be there: files are never put where a missing share would be. */
const folderOf = async ({ id, url }: TricasterConnection): Promise<SourceFolder> => ({
  connectionId: id,
  root: await askFiles(id, () => validateLocalFolder(url)),
});

/** Level by level, so that a list that is cut short has what lies on top. */
async function walk({ id, url: root }: TricasterConnection): Promise<{ files: string[]; folders: string[] }> {
  const files: string[] = [];
  const open = [root];
  for (const folder of open) {
    if (files.length >= MEDIA_RESULT_LIMIT && open.length > MOST_FOLDERS) break;
    for (const entry of await entriesOf(id, folder)) {
      const path = join(folder, entry.name);
      if (entry.isDirectory()) open.push(path);
      else if (isMedia(entry) && files.length < MEDIA_RESULT_LIMIT) files.push(path);
    }
  }
  const folders = open.slice(1, 1 + MOST_FOLDERS).map((folder) => nameBelow(root, folder));
  return { files, folders: folders.sort(compare) };
}

const isMedia = (entry: Dirent) => entry.isFile() && inferMediaType(entry.name) !== 'media';

/** Hidden ones and links are left out; a folder that can't be read is empty. */
async function entriesOf(connectionId: number, folder: string): Promise<Dirent[]> {
  const entries = await callFiles(connectionId, () => readdir(folder, { withFileTypes: true }).catch(() => []));
  return entries.filter(({ name }) => !name.startsWith('.')).sort((a, b) => compare(a.name, b.name));
}

const nameBelow = (root: string, path: string) => relative(root, path).split(sep).join('/');

async function clipAt(
  { id: connectionId, name: connectionName, url: root }: TricasterConnection,
  path: string,
  index: number,
  { includeDurations }: ListingOptions,
): Promise<MediaClip | null> {
  const found = await callFiles(connectionId, () => stat(path).catch(() => null));
  if (!found?.isFile()) return null;
  const name = basename(path);
  const type = inferMediaType(path);
  return {
    id: stableClipId(connectionId, path, index),
    connectionId,
    connectionName,
    sourceType: 'local_folder',
    source: 'local_folder',
    name,
    alias: name,
    mediaId: buildStableMediaId({ path, size: found.size }),
    path,
    filename: path,
    ddr: '',
    ddrLabel: '',
    index,
    duration: includeDurations && type !== 'image' ? await mediaDurationOf(path, { waits: true }) : null,
    frameRate: '',
    type,
    size: found.size,
    createdAt: found.birthtimeMs || found.ctimeMs,
    changedAt: found.mtimeMs,
    virtualFolder: nameBelow(root, join(path, '..')),
  };
}
