/*
 * Records files of the pool in two places for its owner: the media library of his source and the
 * media catalog. `register` writes the library first, because the media id settled there is the
 * one that the catalog gets. Both records are optional: a failure is logged and the file stays
 * usable, under an id built from its path and size if need be. Without an owner nothing is
 * recorded.
 */
import { stat } from 'node:fs/promises';
import { messageOf } from '../../utils/errors.ts';
import type { MediaCatalogService } from '../catalog/MediaCatalogService.ts';
import { askFiles } from '../media/fileCalls.ts';
import { buildStableMediaId } from '../media/mediaId.ts';
import { nameBelow } from '../media/sources/folderListing.ts';
import type { TricasterConnectionService } from '../switchers/TricasterConnectionService.ts';
import type { SharedPool } from './MediaServerHostService.ts';

interface BroughtMedia {
  name: string;
  size: number;
  mimeType: string;
  /** Empty where the other desktop has none for it. */
  mediaId: string;
  virtualFolder: string;
  tags: string[];
}

/** What the pool's owner knows of the files in it. */
export class PoolLibrary {
  constructor(
    private readonly library: TricasterConnectionService,
    private readonly catalog: MediaCatalogService | null,
  ) {}

  /** By this every desktop knows the file. */
  mediaIdOf({ owner, connectionId }: SharedPool, path: string, size: number): string {
    const known = owner && this.library.getMediaLibraryItem(owner.userId, owner.teamId, connectionId, path);
    // An item marked missing doesn't lend its id; the file is then treated like an unknown one.
    return known && known.source !== 'missing' ? known.mediaId : buildStableMediaId({ path, size });
  }

  /**
   * Here `registered` speaks of the library alone: it stays true when the catalog could not be
   * written.
   */
  async register(pool: SharedPool, path: string, media: BroughtMedia) {
    const known = this.remember(pool, path, media);
    // The library's id goes first, then the one that the other desktop sent, and last one built
    // from path and size. An empty id from the other desktop counts as none, hence `||`.
    const mediaId = known?.mediaId ?? (media.mediaId || buildStableMediaId({ path, size: media.size }));
    await this.list(pool, path, mediaId, media.tags);
    return { mediaId, registered: known !== null };
  }

  private remember({ owner, connectionId }: SharedPool, path: string, media: BroughtMedia) {
    if (!owner) return null;
    try {
      // The source is set after the spread, so it is "uploaded" whatever the media carries. That
      // also keeps `mediaIdOf` from taking the item for a missing one.
      const uploaded = { ...media, source: 'uploaded' };
      return this.library.upsertMediaLibraryItem(owner.userId, owner.teamId, connectionId, path, uploaded);
    } catch (error) {
      console.warn('[MediaServerController] Media library registration skipped:', messageOf(error));
      return null;
    }
  }

  private async list({ owner, root }: SharedPool, path: string, mediaId: string, tags: string[]) {
    if (!owner || !this.catalog) return;
    try {
      // The file has to be on disk by now: if `stat` fails, the catalog entry is skipped and only
      // a warning remains.
      const found = await askFiles(root, () => stat(path));
      // The path below the pool's root comes first, the full one second, as `upsertFile` expects
      // them.
      const place = [nameBelow(root, path), path] as const;
      await this.catalog.upsertFile(owner.userId, owner.teamId, ...place, found, 'media_pool', mediaId, tags);
    } catch (error) {
      console.warn('[MediaServerController] Unified catalog registration skipped:', messageOf(error));
    }
  }

  /**
   * Removes the library item only; the catalog isn't touched here. Unlike in `register`, an error
   * reaches the caller.
   */
  forget({ owner, connectionId }: SharedPool, path: string): void {
    if (owner) this.library.deleteMediaLibraryItem(owner.userId, owner.teamId, connectionId, path);
  }
}
