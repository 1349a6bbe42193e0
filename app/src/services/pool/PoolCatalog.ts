import type { Stats } from 'node:fs';

/** What the media catalog takes of a new file in the pool. */
export interface PoolCatalog {
  upsertFile(
    userId: number,
    teamId: number | null,
    relativePath: string,
    absolutePath: string,
    found?: Stats,
    source?: string,
    mediaId?: string,
    tags?: string[],
  ): string | Promise<string>;
}
