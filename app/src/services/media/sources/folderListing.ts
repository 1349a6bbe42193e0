import type { Dirent, Stats } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import type { MediaClip } from '../../../../shared/media.ts';
import { refusal } from '../../../utils/errors.ts';
import { callFiles, whileAnswering } from '../fileCalls.ts';
import { inferMediaType } from '../mediaPaths.ts';
import { MEDIA_RESULT_LIMIT, type MediaListing } from './MediaSource.ts';
import type { SourceFolder } from './SourceFolder.ts';

const MOST_FOLDERS = 1200;
/** So many files are examined before other work has its turn. */
const SLICE = 100;

const { compare } = new Intl.Collator(undefined, { sensitivity: 'base' });

export interface FoundFile {
  path: string;
  /** Its place in the list. */
  index: number;
  found: Stats;
}

/** What a disk tells of a file. */
export const onDisk = ({ size, birthtimeMs, ctimeMs, mtimeMs }: Stats) => ({
  size,
  createdAt: birthtimeMs || ctimeMs,
  changedAt: mtimeMs,
});

type ClipOf = (file: FoundFile) => MediaClip | Promise<MediaClip>;
type FolderListing = Omit<MediaListing, 'unverifiedPaths'>;

/** The media files of a folder, those on top first, as clips; and its folders, with `/`. */
export const listFolder = (source: SourceFolder, clipOf: ClipOf, most = MEDIA_RESULT_LIMIT): Promise<FolderListing> =>
  whileAnswering(source.root, examineAll(source, clipOf, most));

async function examineAll(source: SourceFolder, clipOf: ClipOf, most: number): Promise<FolderListing> {
  const { files, ...found } = await walk(source, most);
  const clips: MediaClip[] = [];
  const examine = async (path: string, index: number) => {
    const found = await callFiles(source.root, () => stat(path).catch(() => null));
    return found?.isFile() ? clipOf({ path, index, found }) : null;
  };
  for (let first = 0; first < files.length; first += SLICE) {
    const slice = files.slice(first, first + SLICE).map((path, index) => examine(path, first + index));
    clips.push(...(await Promise.all(slice)).filter((clip) => clip !== null));
    await setImmediate();
  }
  return { ...found, clips };
}

/** Level by level, so that a list that is cut short has what lies on top. */
async function walk({ root }: SourceFolder, most: number): Promise<Omit<FolderListing, 'clips'> & { files: string[] }> {
  const files: string[] = [];
  const open = [root];
  for (const folder of open) {
    if (files.length >= most && open.length > MOST_FOLDERS) break;
    for (const entry of await entriesOf(root, folder)) {
      const path = join(folder, entry.name);
      if (entry.isDirectory()) open.push(path);
      else if (isMedia(entry) && files.length < most) files.push(path);
    }
  }
  const folders = open.slice(1, 1 + MOST_FOLDERS).map((folder) => nameBelow(root, folder));
  const hasAllFolders = open.length <= 1 + MOST_FOLDERS;
  return { files, hasAllFiles: files.length < most, folders: folders.sort(compare), hasAllFolders };
}

const isMedia = (entry: Dirent) => entry.isFile() && inferMediaType(entry.name) !== 'media';

/** What systems and network storage keep on a disk for themselves, deleted files among it. They hide it only from their own users. */
const SYSTEM_FOLDERS = ['$RECYCLE.BIN', 'System Volume Information', '#recycle', '@eaDir', '__MACOSX'];

export const isHidden = (name: string): boolean => name.startsWith('.') || SYSTEM_FOLDERS.includes(name);

/** Hidden ones and links are left out; a folder below the root that can't be read is empty. */
export async function entriesOf(root: string, folder: string): Promise<Dirent[]> {
  const unread = () => {
    if (folder === root) throw refusal('The media folder can’t be read', 502);
    return [];
  };
  const entries = await callFiles(root, () => readdir(folder, { withFileTypes: true }).catch(unread));
  return entries.filter(({ name }) => !isHidden(name)).sort((a, b) => compare(a.name, b.name));
}

/** Whether a file of that name is ever listed. */
export const canBeListed = (root: string, path: string): boolean =>
  inferMediaType(path) !== 'media' && !nameBelow(root, path).split('/').some(isHidden);

export const nameBelow = (root: string, path: string): string => relative(root, path).split(sep).join('/');
