/*
 * Finds a file's catalog entry by searching for its name and comparing keys, and patches an entry
 * by its id.
 */
import { type CatalogChange, LARGEST_PAGE, type MediaCatalogAnswer } from '../../../shared/mediaCatalog.ts';
import { get, request } from '../api.ts';
import type { CatalogFile } from './catalogNames.ts';
import { CATALOG, filesOf } from './catalogSources.ts';
import { fileKey, fileName } from './files.ts';

/** The entry of a file that was found elsewhere. */
export async function findEntry(file: Pick<CatalogFile, 'connectionId' | 'path'>): Promise<CatalogFile | undefined> {
  const words = fileName(file.path).split(/\s+/);
  // "Intro #2 final.mp4" is searched as "Intro final.mp4"; the key below still compares the whole
  // path.
  const q = words.filter((word) => !word.startsWith('#')).join(' ');
  const answer = await get<MediaCatalogAnswer>(`${CATALOG}?${new URLSearchParams({ q, limit: String(LARGEST_PAGE) })}`);
  // Passing the connection matters where several share one source: the key contains its id.
  return filesOf(answer.items, file.connectionId).find((found) => fileKey(found) === fileKey(file));
}

/**
 * The passed file's `entry` keeps its old values.
 */
export const changeEntry = ({ entry }: CatalogFile, change: CatalogChange) =>
  request(`${CATALOG}/${entry.id}`, { method: 'PATCH', body: change });
