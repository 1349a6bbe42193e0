import type { Connection } from '../../database/connection.ts';
import type { LibraryScope, StoredMedia } from './MediaLibraryRepository.ts';

/** A file as a listing of its source has it. */
export type ListedRow = Pick<
  StoredMedia,
  'connection_id' | 'path' | 'media_id' | 'name' | 'virtual_folder' | 'size' | 'mime_type' | 'duration'
> & {
  /** The source has a name of its own for the file; otherwise the one that people gave it stays. */
  is_named: number;
};

const ITEMS = 'tricaster_media_library_items';
// the plus sign: entries are found by their path, never by going through all of the account's
const MATCHED = '+item.user_id = @userId AND ifnull(item.team_id, 0) = ifnull(@teamId, 0)';
const SAME_FILE = `item.connection_id = listed.connection_id AND item.path = listed.path AND ${MATCHED}`;

/** What a source lists comes in beside what the library knows, and only what differs is written. */
export class ListingMerge {
  constructor(private readonly db: Connection) {}

  begin(): void {
    this.db.exec(`CREATE TEMP TABLE IF NOT EXISTS listed_media (
      connection_id INTEGER, path TEXT, media_id TEXT, name TEXT, is_named INTEGER, virtual_folder TEXT, size INTEGER,
      mime_type TEXT, duration REAL, PRIMARY KEY (connection_id, path)
    ); DELETE FROM listed_media`);
  }

  add(scope: LibraryScope, rows: ListedRow[]): void {
    const insert = this.db.prepare(`INSERT OR REPLACE INTO listed_media VALUES (@connection_id, @path, @media_id, @name,
      @is_named, @virtual_folder, @size, @mime_type, @duration)`);
    const places = rows.map((row) => Number(insert.run(row).lastInsertRowid));
    if (places.length > 0) this.merge({ ...scope, first: Math.min(...places) });
  }

  /** A copy that was published under another name keeps the id by which rundowns know it, as long as its size is the same. */
  private merge(slice: LibraryScope & { first: number }): void {
    this.db
      .prepare(
        `WITH merged AS MATERIALIZED (
           SELECT item.id,
             iif(item.media_id <> '' AND ifnull(listed.size, item.size) IS item.size, item.media_id, listed.media_id) AS media_id,
             iif(listed.is_named OR ifnull(item.name, '') = '', listed.name, item.name) AS name,
             ifnull(listed.virtual_folder, item.virtual_folder) AS virtual_folder,
             iif(item.source = 'hidden', 'hidden', 'discovered') AS source,
             ifnull(listed.size, item.size) AS size,
             ifnull(listed.mime_type, item.mime_type) AS mime_type,
             ifnull(listed.duration, item.duration) AS duration
           FROM listed_media AS listed CROSS JOIN ${ITEMS} AS item ON ${SAME_FILE}
           WHERE listed.rowid >= @first
         )
         UPDATE ${ITEMS} AS item SET media_id = merged.media_id, name = merged.name,
           virtual_folder = merged.virtual_folder, source = merged.source, size = merged.size,
           mime_type = merged.mime_type, duration = merged.duration, updated_at = CURRENT_TIMESTAMP
         FROM merged WHERE item.id = merged.id AND
           (item.media_id, item.name, item.virtual_folder, item.source, item.size, item.mime_type, item.duration) IS NOT
           (merged.media_id, merged.name, merged.virtual_folder, merged.source, merged.size, merged.mime_type, merged.duration)`,
      )
      .run(slice);
    this.db
      .prepare(
        `INSERT INTO ${ITEMS}
           (user_id, team_id, connection_id, path, media_id, name, virtual_folder, size, mime_type, duration)
         SELECT @userId, @teamId, connection_id, path, media_id, name, ifnull(virtual_folder, ''), size, mime_type, duration
         FROM listed_media AS listed
         WHERE listed.rowid >= @first AND NOT EXISTS (SELECT 1 FROM ${ITEMS} AS item WHERE ${SAME_FILE})`,
      )
      .run(slice);
  }

  /** What the library has of these sources and the listing lacks. Hidden entries are left alone. */
  missing(scope: LibraryScope, connectionIds: number[]): number[] {
    return this.db
      .prepare<unknown[], number>(
        `SELECT id FROM ${ITEMS} AS item
         WHERE ${MATCHED} AND item.connection_id IN (SELECT value FROM json_each(@connections))
           AND ifnull(item.source, 'discovered') IN ('discovered', 'uploaded', 'missing') AND NOT EXISTS
           (SELECT 1 FROM listed_media AS listed WHERE listed.connection_id = item.connection_id AND listed.path = item.path)`,
      )
      .pluck()
      .all({ ...scope, connections: JSON.stringify(connectionIds) });
  }

  markMissing(ids: number[]): void {
    this.db
      .prepare(
        `UPDATE ${ITEMS} SET source = 'missing', updated_at = CURRENT_TIMESTAMP
         WHERE id IN (SELECT value FROM json_each(?)) AND source IS NOT 'missing'`,
      )
      .run(JSON.stringify(ids));
  }
}
