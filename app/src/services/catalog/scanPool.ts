import type { Dirent } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { isAbsolute, join, resolve } from 'node:path';
import type { MediaLibraryItem } from '../../../shared/mediaLibrary.ts';
import type { Connection } from '../../database/connection.ts';
import { CatalogRepository } from '../../repositories/catalog/CatalogRepository.ts';
import { messageOf } from '../../utils/errors.ts';
import { statIfThere } from '../../utils/files/onDisk.ts';
import { askFiles } from '../media/fileCalls.ts';
import { MediaLibraryStore } from '../media/library/MediaLibraryStore.ts';
import { normalizeMediaId } from '../media/library/values.ts';
import { buildStableMediaId } from '../media/mediaId.ts';
import { isHidden, nameBelow } from '../media/sources/folderListing.ts';
import { scopeValues } from './CatalogListing.ts';
import { type FoundPoolFile, poolFileOf } from './poolFiles.ts';
import { mediaType, mimeType } from './values.ts';
import { writeInTurns } from './writeInTurns.ts';

/** The pool's folder, and whose catalog it goes into. */
export interface PoolScan {
  userId: number;
  teamId: number | null;
  poolPath: string;
  /** The pool as a media source; null while it is none. */
  connectionId: number | null;
  /** Files met and files written so far, in memory that the asking thread reads along. */
  counts: Int32Array;
}

/** New files take several steps each, and whoever else writes waits for them. */
const SLICE = 15;

/** Brings the catalog up to what lies in the pool's folder, one file after the other. A disk that falls silent ends it. */
export async function scanPool(db: Connection, scan: PoolScan): Promise<void> {
  const { poolPath, counts } = scan;
  if (!(await askFiles(poolPath, () => statIfThere(poolPath)))) return;
  const entries = new CatalogRepository(db);
  const scope = scopeValues(scan.userId, scan.teamId);
  const register = await libraryOf(db, scan);
  const seen = new Set<string>();
  const write = (files: FoundPoolFile[]) =>
    writeInTurns(db, files, (slice) => {
      for (const file of slice) entries.savePoolFile(scope, poolFileOf(register(file)));
      counts[1]! += slice.length;
    });

  let found: FoundPoolFile[] = [];
  for await (const absolutePath of mediaFilesIn(poolPath)) {
    counts[0]! += 1;
    const status = await askFiles(poolPath, () => stat(absolutePath).catch(() => null));
    if (!status) continue;
    const relativePath = nameBelow(poolPath, absolutePath);
    seen.add(relativePath);
    found.push({ relativePath, absolutePath, size: status.size, mtimeMs: status.mtimeMs });
    if (found.length < SLICE) continue;
    await write(found);
    found = [];
  }
  await write(found);
  const gone = entries.poolFiles(scope).filter((file) => !seen.has(file.relative_path));
  await writeInTurns(db, gone, (slice) => entries.markPoolFilesOffline(slice.map(({ id }) => id)));
}

/** Level by level. Hidden files and links are no part of the pool, and a folder in it that can't be read is empty. */
async function* mediaFilesIn(root: string): AsyncGenerator<string> {
  const folders = [root];
  const entriesOf = (folder: string): Promise<Dirent[]> =>
    askFiles(root, () =>
      readdir(folder, { withFileTypes: true }).catch((error) => {
        if (folder === root) throw error;
        return [];
      }),
    );
  for (const folder of folders) {
    for (const entry of await entriesOf(folder)) {
      if (isHidden(entry.name)) continue;
      const path = join(folder, entry.name);
      if (entry.isDirectory()) folders.push(path);
      else if (entry.isFile() && mediaType(entry.name) !== 'media') yield path;
    }
  }
}

/** Gives a file the id and tags that the media library knows it by, and registers there what is new. */
async function libraryOf(db: Connection, { userId, teamId, connectionId }: PoolScan) {
  const library = new MediaLibraryStore(db);
  const known = new Map<string, MediaLibraryItem>();
  try {
    const items = connectionId === null ? [] : await library.listMediaLibraryItems(userId, teamId);
    for (const item of items.filter((one) => one.connectionId === connectionId)) {
      known.set(item.path.replaceAll('\\', '/'), item);
      if (isAbsolute(item.path)) known.set(resolve(item.path), item);
    }
  } catch (error) {
    console.warn('[MediaCatalogService] Legacy media metadata lookup skipped:', messageOf(error));
  }
  return (file: FoundPoolFile): FoundPoolFile => {
    const { relativePath, absolutePath, size } = file;
    let item = known.get(relativePath) ?? known.get(absolutePath);
    const mediaId = normalizeMediaId(item?.mediaId) ?? buildStableMediaId({ path: relativePath, size });
    if (connectionId !== null && mediaId !== item?.mediaId) {
      try {
        const { source = 'discovered', tags } = item ?? {};
        const metadata = { mediaId, name: relativePath.split('/').at(-1), size, mimeType: mimeType(relativePath) };
        item = library.upsertMediaLibraryItem(userId, teamId, connectionId, absolutePath, {
          ...metadata,
          source,
          tags,
        });
      } catch (error) {
        console.warn('[MediaCatalogService] Could not register media dependency:', messageOf(error));
      }
    }
    return { ...file, mediaId, tags: item?.tags };
  };
}
