import type { Connection } from '../../database/connection.ts';
import { FOLDERS, SHARED } from './rows.ts';

/** A file as the listing of its source has it. */
export interface SnapshotFile {
  relative_path: string;
  media_id: string;
  name: string;
  virtual_folder: string;
  media_type: string;
  mime_type: string;
  size: number;
  duration: number | null;
  tags: string;
  created_at: string | null;
  changed_at: string | null;
}

/** The source that was listed, and for whom. */
export interface SnapshotSource {
  scopeKey: string;
  userId: number;
  teamId: number | null;
  sourceKey: string;
  sourceType: string;
  sourceName: string;
}

const COLUMNS = [
  ...['relative_path', 'media_id', 'name', 'virtual_folder', 'media_type', 'mime_type', 'size', 'duration'],
  ...['tags', 'created_at', 'changed_at'],
];
const OF_SOURCE = 'scope_key = @scopeKey AND source_key = @sourceKey';

/**
 * A listing is gathered in a table of this connection's own, where it keeps nobody waiting. From there it is merged into
 * the catalog, in as few steps as its writer likes.
 */
export class SnapshotMerge {
  constructor(private readonly db: Connection) {}

  begin(): void {
    this.db.exec(`CREATE TEMP TABLE IF NOT EXISTS snapshot
      (place INTEGER PRIMARY KEY, ${COLUMNS.join(', ')}, UNIQUE (relative_path)); DELETE FROM snapshot`);
  }

  /** Paths that are only known to be there: their entries stay as they are. */
  addUnverified(paths: string[]): void {
    const insert = this.db.prepare('INSERT OR IGNORE INTO snapshot (relative_path) VALUES (?)');
    this.db.transaction(() => {
      for (const path of paths) insert.run(path);
    })();
  }

  add(files: SnapshotFile[]): void {
    const insert = this.db.prepare(`INSERT OR REPLACE INTO snapshot (${COLUMNS.join(', ')})
      VALUES (${COLUMNS.map((column) => `@${column}`).join(', ')})`);
    this.db.transaction(() => {
      for (const file of files) insert.run(file);
    })();
  }

  /** How many paths there are, and which of them have a file to merge. */
  gathered(): { paths: number; places: number[] } {
    const paths = this.db.prepare<unknown[], number>('SELECT count(*) FROM snapshot').pluck().get()!;
    const places = this.db
      .prepare<unknown[], number>('SELECT place FROM snapshot WHERE media_id IS NOT NULL ORDER BY place')
      .pluck()
      .all();
    return { paths, places };
  }

  /**
   * Tags and favourites belong to the people of this catalog and stay. A file without tags takes those it came with. Of
   * another size it is another film, and its length unknown until somebody measures it.
   */
  merge(source: SnapshotSource, first: number, last: number): void {
    const slice = { ...source, first, last };
    this.db
      .prepare(
        `WITH listed AS MATERIALIZED (
           SELECT known.id, snapshot.* FROM snapshot CROSS JOIN ${SHARED} AS known
           WHERE place BETWEEN @first AND @last AND snapshot.media_id IS NOT NULL
             AND known.scope_key = @scopeKey AND known.source_key = @sourceKey
             AND known.relative_path = snapshot.relative_path
         )
         UPDATE ${SHARED} AS item SET team_id = @teamId, owner_user_id = @userId, source_type = @sourceType,
           source_name = @sourceName, media_id = listed.media_id, name = listed.name,
           virtual_folder = listed.virtual_folder, media_type = listed.media_type, mime_type = listed.mime_type,
           size = listed.size,
           duration = ifnull(listed.duration, iif(item.size = listed.size, item.duration, NULL)),
           tags = iif(item.tags = '[]', listed.tags, item.tags), status = 'ready',
           indexed_at = CURRENT_TIMESTAMP, created_at = ifnull(listed.created_at, item.created_at),
           updated_at = CASE WHEN listed.changed_at IS NOT NULL THEN listed.changed_at
             WHEN (item.media_id, item.name, item.size, item.virtual_folder) IS NOT
               (listed.media_id, listed.name, listed.size, listed.virtual_folder) THEN CURRENT_TIMESTAMP
             ELSE item.updated_at END
         FROM listed WHERE item.id = listed.id`,
      )
      .run(slice);
    this.db
      .prepare(
        `INSERT INTO ${SHARED} (scope_key, team_id, owner_user_id, source_key, source_type, source_name, media_id, name,
           relative_path, virtual_folder, media_type, mime_type, size, duration, tags, indexed_at, created_at, updated_at)
         SELECT @scopeKey, @teamId, @userId, @sourceKey, @sourceType, @sourceName, media_id, name, relative_path,
           virtual_folder, media_type, mime_type, size, duration, tags, CURRENT_TIMESTAMP,
           ifnull(created_at, CURRENT_TIMESTAMP), ifnull(changed_at, CURRENT_TIMESTAMP)
         FROM snapshot WHERE place BETWEEN @first AND @last AND media_id IS NOT NULL
         ON CONFLICT (scope_key, source_key, relative_path) DO NOTHING`,
      )
      .run(slice);
  }

  /** What the catalog has of the source and the listing lacks. */
  missing({ scopeKey, sourceKey }: SnapshotSource): number[] {
    return this.db
      .prepare<unknown[], number>(
        `SELECT id FROM ${SHARED} WHERE ${OF_SOURCE} AND status <> 'offline'
           AND relative_path NOT IN (SELECT relative_path FROM snapshot)`,
      )
      .pluck()
      .all({ scopeKey, sourceKey });
  }

  markOffline(ids: number[]): void {
    this.db
      .prepare(
        `UPDATE ${SHARED} SET status = 'offline', updated_at = CURRENT_TIMESTAMP
         WHERE id IN (SELECT value FROM json_each(?))`,
      )
      .run(JSON.stringify(ids));
  }

  saveFolders({ scopeKey, sourceKey }: SnapshotSource, paths: string[]): void {
    this.db
      .prepare(
        `INSERT INTO ${FOLDERS} (scope_key, source_key, folder_path)
         SELECT @scopeKey, @sourceKey, value FROM json_each(@paths) WHERE true
         ON CONFLICT (scope_key, source_key, folder_path) DO UPDATE SET updated_at = CURRENT_TIMESTAMP`,
      )
      .run({ scopeKey, sourceKey, paths: JSON.stringify(paths) });
  }

  foldersBeside({ scopeKey, sourceKey }: SnapshotSource, paths: string[]): number[] {
    return this.db
      .prepare<unknown[], number>(
        `SELECT id FROM ${FOLDERS} WHERE ${OF_SOURCE} AND folder_path NOT IN (SELECT value FROM json_each(@paths))`,
      )
      .pluck()
      .all({ scopeKey, sourceKey, paths: JSON.stringify(paths) });
  }

  deleteFolders(ids: number[]): void {
    this.db.prepare(`DELETE FROM ${FOLDERS} WHERE id IN (SELECT value FROM json_each(?))`).run(JSON.stringify(ids));
  }
}
