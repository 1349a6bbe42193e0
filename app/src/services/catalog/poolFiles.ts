/*
 * Builds the row that the catalog stores for a pool file from what was found on the disk.
 */
import { posix } from 'node:path';
import type { PoolFile } from '../../repositories/catalog/CatalogRepository.ts';
import { buildStableMediaId } from '../media/mediaId.ts';
import { mediaType, mimeType, normalizeTags } from './values.ts';

/** What is known of a file in the pool's folder. */
export interface FoundPoolFile {
  /** Below the pool's folder. */
  relativePath: string;
  absolutePath: string;
  size: number;
  mtimeMs: number;
  source?: string | undefined;
  mediaId?: string | undefined;
  tags?: string[] | undefined;
}

/**
 * A given media id wins once trimmed and lower-cased; a blank one gives way to an id built from
 * path and size.
 */
export function poolFileOf({ absolutePath, size, mtimeMs, source, mediaId, tags, ...file }: FoundPoolFile): PoolFile {
  // Comes first because the posix functions split at `/` alone: `a\b.png` ends in folder `a` with
  // the name `b.png`.
  const path = file.relativePath.replaceAll('\\', '/');
  const folder = posix.dirname(path);
  return {
    media_id: mediaId?.trim().toLowerCase() || buildStableMediaId({ path, size }),
    name: posix.basename(path),
    relative_path: path,
    absolute_path: absolutePath,
    virtual_folder: folder === '.' ? '' : folder,
    media_type: mediaType(path),
    mime_type: mimeType(path),
    size,
    tags: JSON.stringify(normalizeTags(tags)),
    modified_at: new Date(mtimeMs).toISOString(),
    source: source || 'media_pool',
  };
}
