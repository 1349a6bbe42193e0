/*
 * Bundles the catalog's operations over one database connection: listing, counting, editing
 * entries, scanning the pool and syncing shared sources. The tasks share the repositories created
 * at the top. Syncs and the forgetting of sources also share one queue, so that two of them don't
 * interleave their slices of writing. Callers pass user, team and item ids as they came, and these
 * are normalized or checked here before entries are touched.
 */
import type { MediaCatalogAnswer, MediaCatalogItem, MediaCatalogStats } from '../../../shared/mediaCatalog.ts';
import type { Connection } from '../../database/connection.ts';
import { CatalogRepository } from '../../repositories/catalog/CatalogRepository.ts';
import { CatalogSearch } from '../../repositories/catalog/CatalogSearch.ts';
import {
  type StoredConnection,
  TricasterConnectionRepository,
} from '../../repositories/switchers/TricasterConnectionRepository.ts';
import { refusal } from '../../utils/errors.ts';
import { readPieces } from '../../utils/files/readPieces.ts';
import { asText, recordOf } from '../../utils/looseValues.ts';
import { SerialQueue } from '../../utils/turns/SerialQueue.ts';
import { sourceTypeOf } from '../switchers/sourceTypes.ts';
import { CatalogListing, type CatalogQuestion, scopeValues } from './CatalogListing.ts';
import { itemsOf, type PoolSource, refOf } from './items.ts';
import { type FoundPoolFile, poolFileOf } from './poolFiles.ts';
import { type PoolScan, scanPool } from './scanPool.ts';
import { isCatalogSource, sourceKeyForConnection } from './sourceKey.ts';
import { type SharedSourceListing, syncSharedSource } from './syncSharedSource.ts';
import { normalizeTags } from './values.ts';

const LONGEST_NAME = 240;

/** A connection before it was changed or deleted. */
export type FormerSource = Pick<StoredConnection, 'id' | 'user_id' | 'name' | 'url' | 'source_type'>;

/** Everything that the catalog's thread does. Input and results are copied on their way. */
export function catalogTasks(db: Connection) {
  const entries = new CatalogRepository(db);
  const listing = new CatalogListing(new CatalogSearch(db), entries);
  const connections = new TricasterConnectionRepository(db);
  // Both users of this queue run under the same key, which is what puts them in one line.
  const syncs = new SerialQueue();
  // Queues a sync. Code that already runs inside the queue must call syncSharedSource itself, or
  // it would wait for its own end.
  const sync = (listed: SharedSourceListing) => syncs.run('', () => syncSharedSource(db, listed));

  return {
    /** As JSON: to write out a page takes milliseconds, which the main loop doesn't have. */
    list(question: CatalogQuestion, pool: PoolSource | null): string {
      const answer: MediaCatalogAnswer = { success: true, ...listing.list(question, pool) };
      return JSON.stringify(answer);
    },

    stats(userId: unknown, teamId: unknown): Omit<MediaCatalogStats, 'scan'> {
      const counts = entries.counts(scopeValues(userId, teamId));
      // Adds up one column over the types: counts of 3 and 2 give a total of 5.
      const sum = (of: 'count' | 'bytes') => counts.reduce((total, one) => total + one[of], 0);
      const types = Object.fromEntries(counts.map(({ type, ...count }) => [type, count]));
      return { total: sum('count'), bytes: sum('bytes'), types };
    },

    updateMetadata(itemId: unknown, userId: unknown, teamId: unknown, patch: unknown, pool: PoolSource | null) {
      const ref = refOf(itemId);
      // The scope is tested before the change, and null answers both a malformed id and an entry
      // outside the scope.
      if (!ref || !entries.isInScope(ref, scopeValues(userId, teamId))) return null;
      entries.change(ref, changeOf(recordOf(patch)));
      // Reads the entry again, so the answer shows what was stored and not what the patch asked
      // for.
      return itemsOf(entries, [ref], 'full', pool)[0] as MediaCatalogItem;
    },

    syncSharedSource: sync,

    /** A snapshot as it came: thousands of files in one JSON text. */
    syncSnapshot(userId: number, json: Uint8Array[]) {
      // The connection id is split off because it selects the source; the rest describes its
      // files.
      const { connectionId, ...snapshot } = recordOf(readPieces(json));
      // Searching the user's own list makes an id from elsewhere end as "not found". Ids are
      // compared as text, so `5` and `"5"` in the JSON name the same connection.
      const connection = connections.list(userId, null).find(({ id }) => String(id) === asText(connectionId));
      if (!connection) throw refusal('Media source not found', 404);
      const sourceType = sourceTypeOf(connection);
      if (!isCatalogSource(connection)) throw refusal('This media source cannot be indexed');
      // A record library is synced without folders, and it is the one type whose unverified paths
      // are passed on.
      const isRecordLibrary = sourceType === 'record_library';
      return sync({
        userId,
        sourceKey: sourceKeyForConnection(connection, userId),
        sourceType,
        sourceName: connection.name,
        items: snapshot.items,
        folders: isRecordLibrary ? [] : snapshot.folders,
        completeScan: snapshot.completeScan !== false,
        completeFolderScan: snapshot.completeFolderScan === true,
        unverifiedPaths: isRecordLibrary ? snapshot.unverifiedPaths : [],
      });
    },

    /** What lay behind a connection as it was is no longer listed, unless another one leads to the same files. */
    forgetSource(former: FormerSource): Promise<void> {
      // The test for other connections runs inside the queue too, so it sees the state after the
      // syncs ahead of it.
      return syncs.run('', async () => {
        if (!isCatalogSource(former)) return;
        const { user_id: userId, name: sourceName } = former;
        const keyOf = (source: Parameters<typeof sourceKeyForConnection>[0]) => sourceKeyForConnection(source, userId);
        const sourceKey = keyOf(former);
        // The change or deletion has to be stored before this runs. Were the former connection
        // still listed as it was, it would match its own key and nothing would be forgotten.
        if (connections.list(userId, null).some((one) => isCatalogSource(one) && keyOf(one) === sourceKey)) return;
        // An empty listing that claims to be complete makes all files of the source count as
        // missing and all its folders as gone. The array and both flags are needed, since
        // syncSharedSource deletes no folders otherwise.
        const nothing = { items: [], folders: [], completeScan: true, completeFolderScan: true };
        await syncSharedSource(db, {
          userId,
          sourceKey,
          sourceName,
          sourceType: sourceTypeOf(former),
          ...nothing,
        });
      });
    },

    saveFile(userId: unknown, teamId: unknown, found: FoundPoolFile): string {
      const file = poolFileOf(found);
      entries.savePoolFile(scopeValues(userId, teamId), file);
      // The id may differ from the one passed in: poolFileOf normalizes it, or builds one when
      // none was given.
      return file.media_id;
    },

    scanPool: (scan: PoolScan) => scanPool(db, scan),

    /** The file behind an entry of the pool, while it is there. */
    poolFile: (id: number, userId: unknown, teamId: unknown) => entries.poolFile(id, scopeValues(userId, teamId)),
  };
}

export type CatalogTasks = ReturnType<typeof catalogTasks>;

/**
 * A field that the patch lacks becomes null, which is distinct from a cleared one: no tags sent
 * gives null, an empty list gives `[]`, and a favorite of false gives 0. A blank name also becomes
 * null, like a name that was not sent.
 */
function changeOf(patch: Record<string, unknown>) {
  return {
    name: asText(patch.name).trim().slice(0, LONGEST_NAME) || null,
    tags: patch.tags === undefined ? null : JSON.stringify(normalizeTags(patch.tags)),
    favorite: patch.favorite === undefined ? null : Number(Boolean(patch.favorite)),
  };
}
