/*
 * Takes a listing sent by a page, turns its loose entries into rows and writes them to the library
 * in short transactions. Rows go to a ListingMerge first, then the folders are saved, and what the
 * merge finds missing among the listed sources is marked last. The one merge is shared by all runs
 * and holds a listing from begin to missing, so whole runs wait for each other in a queue.
 */
import { setImmediate } from 'node:timers/promises';
import type { Connection } from '../../../database/connection.ts';
import { type ListedRow, ListingMerge } from '../../../repositories/media/ListingMerge.ts';
import type { LibraryScope, MediaLibraryRepository } from '../../../repositories/media/MediaLibraryRepository.ts';
import { asText, isNothing, leadingInteger, recordOf } from '../../../utils/looseValues.ts';
import { SerialQueue } from '../../../utils/turns/SerialQueue.ts';
import { buildStableMediaId } from '../mediaId.ts';
import { basename } from '../mediaPaths.ts';
import {
  fileNameOf,
  listOf,
  normalizeFolderList,
  normalizeMediaId,
  normalizeNullableString,
  normalizeOptionalNumber,
  normalizeVirtualFolder,
} from './values.ts';

/** A listing as a page sends it. */
export interface SentListing {
  /**
   * Entries may be anything: listedRow drops those without an allowed source or a path.
   */
  items?: unknown;
  folders?: unknown;
  /**
   * Sources that count as listed even when no file of theirs was sent, so that a source that has
   * become empty can have its files marked missing.
   */
  syncedConnectionIds?: unknown;
  /** Files of other sources are passed over. */
  allowedConnectionIds?: number[];
  /**
   * Also deletes the folders that this listing does not name.
   */
  replaceFolders?: boolean;
  /**
   * Counts as true when left out, so a page that sends part of a source has to say false.
   */
  markMissing?: boolean;
}

/**
 * Rows per transaction: 60 entries are written as 25, 25 and 10, with other work let in after
 * each.
 */
const SLICE = 25;

/** Brings the library up to what the sources list. */
export class LibrarySync {
  private readonly merge: ListingMerge;
  private readonly queue = new SerialQueue();

  constructor(
    private readonly db: Connection,
    private readonly library: MediaLibraryRepository,
  ) {
    this.merge = new ListingMerge(db);
  }

  /** A slice at a time, each whole in itself: the outputs wait for no more than one. */
  run(scope: LibraryScope, { items, folders, replaceFolders, markMissing = true, ...sources }: SentListing) {
    // The key is the same for all accounts, because run gives up its turn between slices and a
    // second listing would otherwise begin in the middle of the first.
    return this.queue.run('', async () => {
      // Zero, negative numbers and NaN fail the first test. Without a list of allowed sources any
      // positive id passes.
      const isAllowed = (id: number) => id > 0 && (sources.allowedConnectionIds?.includes(id) ?? true);
      const connections = new Set(listOf(sources.syncedConnectionIds).map(leadingInteger).filter(isAllowed));
      let syncedItems = 0;
      this.merge.begin();
      await this.slices(listOf(items), (slice) => {
        const rows = slice.flatMap((item) => listedRow(item, isAllowed));
        this.merge.add(scope, rows);
        // A source with at least one accepted row counts as listed without being named in
        // syncedConnectionIds.
        for (const { connection_id } of rows) connections.add(connection_id);
        syncedItems += rows.length;
      });
      const names = normalizeFolderList(folders);
      // New names and deletions are committed together, so nobody reads a state in which just one
      // of them is done.
      this.db.transaction(() => {
        this.saveFolders(scope, names);
        if (replaceFolders) this.keepOnly(scope, names);
      })();
      // Must come after the last slice was added, or files that are still to come would be taken
      // for missing. Sources outside connections are not asked about, so their files keep their
      // state.
      const missing = markMissing ? this.merge.missing(scope, [...connections]) : [];
      await setImmediate();
      await this.slices(missing, (ids) => this.merge.markMissing(ids));
      return { syncedItems, syncedFolders: names.length, missingItems: missing.length };
    });
  }

  /**
   * The transaction ends before the wait, so none stays open while other work runs. If a slice
   * throws, it is rolled back alone and the slices before it stay written.
   */
  private async slices<Entry>(entries: Entry[], write: (slice: Entry[]) => void): Promise<void> {
    for (let first = 0; first < entries.length; first += SLICE) {
      this.db.transaction(write)(entries.slice(first, first + SLICE));
      await setImmediate();
    }
  }

  /** A folder that is known in another writing takes the new one. */
  saveFolders(scope: LibraryScope, names: string[]): void {
    // Lower case is the key, so "Sport" and "sport" are one folder.
    const known = new Map(
      this.library.matchingFolders(scope).map(({ id, name }) => [name.toLowerCase(), { id, name }]),
    );
    for (const name of names) {
      const key = name.toLowerCase();
      const folder = known.get(key);
      if (folder && folder.name !== name) this.library.renameFolder(folder.id, name);
      // Entering the name at once lets a later one in the same list find it: after "Sport", a
      // "sport" renames the new folder instead of creating a second.
      known.set(key, { id: folder?.id ?? this.library.createFolder(scope, name), name });
    }
  }

  /**
   * Compares without regard to case, as saveFolders does. With no names at all, each folder of the
   * scope is deleted.
   */
  private keepOnly(scope: LibraryScope, names: string[]): void {
    const kept = new Set(names.map((name) => name.toLowerCase()));
    for (const { id, name } of this.library.folders(scope)) {
      if (!kept.has(name.trim().toLowerCase())) this.library.deleteFolder(id);
    }
  }
}

/**
 * Gives one row or none, which flatMap in run joins into the slice. The row counts as named just
 * when its name differs from both forms of the file's own name, so a name filled in from the path
 * does not pass for one that somebody chose.
 */
function listedRow(sent: unknown, isAllowed: (connectionId: number) => boolean): ListedRow[] {
  const item = recordOf(sent);
  // Both spellings of the key are accepted. An empty text becomes 0, which is an integer and is
  // turned away by isAllowed.
  const connectionId = Number(asText(item.connectionId ?? item.connection_id));
  const path = asText(item.path || item.filename).trim();
  if (!Number.isInteger(connectionId) || !isAllowed(connectionId) || !path) return [];
  const size = normalizeOptionalNumber(item.size);
  const name = asText(item.name || item.alias).trim() || fileNameOf(path);
  const folder = item.virtualFolder ?? item.folder;
  return [
    {
      connection_id: connectionId,
      path,
      media_id: normalizeMediaId(item.mediaId ?? item.media_id) ?? buildStableMediaId({ path, size }),
      name,
      is_named: Number(name !== basename(path) && name !== fileNameOf(path)),
      virtual_folder: isNothing(folder) ? null : normalizeVirtualFolder(folder),
      size,
      mime_type: normalizeNullableString(item.mimeType ?? item.mime_type),
      duration: normalizeOptionalNumber(item.duration),
    },
  ];
}
