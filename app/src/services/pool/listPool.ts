import { basename, join } from 'node:path';
import type { PoolClip } from '../../../shared/mediaServer.ts';
import { statIfThere } from '../../utils/files/onDisk.ts';
import { callFiles, whileAnswering } from '../media/fileCalls.ts';
import { inferMediaType } from '../media/mediaPaths.ts';
import { entriesOf, nameBelow } from '../media/sources/folderListing.ts';
import type { SourceFolder } from '../media/sources/SourceFolder.ts';

const MOST_CLIPS = 1200;

type MediaIdOf = (path: string, size: number) => string;
interface PoolContent {
  clips: PoolClip[];
  hasAllFiles: boolean;
  folders: string[];
}

/** Every file of the pool, those on top first, up to as many as other desktops are told of; and the folders on the way. */
export const listPool = (pool: SourceFolder, mediaIdOf: MediaIdOf): Promise<PoolContent> =>
  whileAnswering(pool.root, examineAll(pool, mediaIdOf));

async function examineAll(pool: SourceFolder, mediaIdOf: MediaIdOf): Promise<PoolContent> {
  const { root } = pool;
  const { files, ...found } = await walk(pool);
  const clipOf = async (file: string): Promise<PoolClip | null> => {
    const found = await callFiles(root, () => statIfThere(file));
    if (!found) return null;
    const path = askablePath(nameBelow(root, file));
    return {
      path,
      filename: path,
      name: basename(file),
      size: found.size,
      type: inferMediaType(path),
      virtualFolder: nameBelow(root, join(file, '..')),
      mediaId: mediaIdOf(file, found.size),
    };
  };
  const clips = await Promise.all(files.map(clipOf));
  const folders = found.folders.map((folder) => nameBelow(root, folder));
  return { ...found, clips: clips.filter((clip) => clip !== null), folders };
}

/** Whoever asks for a path cuts blanks off its ends, and would get the neighbour whose name begins without one. */
const askablePath = (path: string) => (/^\s/.test(path) ? `./${path}` : path);

async function walk({ root }: SourceFolder): Promise<Omit<PoolContent, 'clips'> & { files: string[] }> {
  const files: string[] = [];
  const open = [root];
  for (const folder of open) {
    for (const entry of await entriesOf(root, folder)) {
      if (files.length === MOST_CLIPS) return { files, hasAllFiles: false, folders: open.slice(1) };
      const path = join(folder, entry.name);
      if (entry.isDirectory()) open.push(path);
      else if (entry.isFile()) files.push(path);
    }
  }
  return { files, hasAllFiles: true, folders: open.slice(1) };
}
