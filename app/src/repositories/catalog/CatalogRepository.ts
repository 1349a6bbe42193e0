/*
 * Reads and changes catalog entries in two tables, an account's own files and shared ones. The
 * same id can occur in both, so an entry is named by its id together with isShared. Files of the
 * pool are written by savePoolFile, listed by poolFiles and marked offline when they are gone,
 * which keeps their rows for a later return. Scope conditions come from rows.ts and expect the
 * scope's values as named parameters.
 */
import type { Connection } from '../../database/connection.ts';
import {
  type EntryRef,
  IN_OWN_SCOPE,
  IN_SHARED_SCOPE,
  OWN,
  type OwnRow,
  type ScopeValues,
  SHARED,
  type SharedRow,
} from './rows.ts';

export interface PoolFile {
  media_id: string;
  name: string;
  relative_path: string;
  absolute_path: string;
  virtual_folder: string;
  media_type: string;
  mime_type: string;
  size: number;
  tags: string;
  modified_at: string;
  source: string;
}

export interface TypeCount {
  type: string;
  count: number;
  bytes: number;
}

const FULL = '*';
const LISTED = `media_id, name, relative_path, virtual_folder, media_type, mime_type, size, duration, tags, favorite, status,
  created_at, updated_at, indexed_at`;
const PREVIEWED = `media_id, name, relative_path, virtual_folder, media_type, duration, tags, favorite, created_at, updated_at`;
const OF_SOURCE = 'source_key, source_type, source_name';

/**
 * Columns by form and table. Both lighter forms name the time of change changed_at, whatever its
 * source: an own file without modified_at falls back to updated_at, and a shared one has
 * updated_at alone.
 */
const COLUMNS = {
  full: { own: FULL, shared: FULL },
  list: {
    own: `id, ${LISTED}, width, height, hash, source, ifnull(modified_at, updated_at) AS changed_at`,
    shared: `id, ${LISTED}, scope_key, team_id, owner_user_id, ${OF_SOURCE}, updated_at AS changed_at`,
  },
  preview: {
    own: `id, ${PREVIEWED}, source, ifnull(modified_at, updated_at) AS changed_at`,
    shared: `id, ${PREVIEWED}, ${OF_SOURCE}, updated_at AS changed_at`,
  },
};

/** The entries of the catalog, one by one. */
export class CatalogRepository {
  constructor(private readonly db: Connection) {}

  own(ids: number[], form: keyof typeof COLUMNS): OwnRow[] {
    return this.rows<OwnRow>(OWN, COLUMNS[form].own, ids);
  }

  shared(ids: number[], form: keyof typeof COLUMNS): SharedRow[] {
    return this.rows<SharedRow>(SHARED, COLUMNS[form].shared, ids);
  }

  /**
   * The ids travel as one JSON text, [4, 9] as '[4,9]', so the statement is the same for any
   * number of them. Rows come in no promised order, an id given twice yields one row, and an
   * unknown id yields none. Callers that need an order must restore it by id.
   */
  private rows<Row>(table: string, columns: string, ids: number[]): Row[] {
    const sql = `SELECT ${columns} FROM ${table} WHERE id IN (SELECT value FROM json_each(?))`;
    return ids.length === 0 ? [] : this.db.prepare<unknown[], Row>(sql).all(JSON.stringify(ids));
  }

  isInScope({ isShared, id }: EntryRef, scope: ScopeValues): boolean {
    const [table, inScope] = isShared ? [SHARED, IN_SHARED_SCOPE] : [OWN, IN_OWN_SCOPE];
    return this.db.prepare(`SELECT 1 FROM ${table} WHERE id = @id AND ${inScope}`).get({ ...scope, id }) !== undefined;
  }

  /** What is null stays as it was. */
  change(
    { isShared, id }: EntryRef,
    change: { name: string | null; tags: string | null; favorite: number | null },
  ): void {
    // Only null means unchanged: a favorite of 0 or tags of '[]' are written. The update goes by
    // id alone; whether the entry belongs to a scope is answered by isInScope.
    this.db
      .prepare(
        `UPDATE ${isShared ? SHARED : OWN} SET name = ifnull(@name, name), tags = ifnull(@tags, tags),
           favorite = ifnull(@favorite, favorite), updated_at = CURRENT_TIMESTAMP WHERE id = @id`,
      )
      .run({ ...change, id });
  }

  /**
   * UNION ALL keeps two files of equal type and size apart, where UNION would count them once. The
   * function total gives 0 where sum would give null, for a type whose sizes are all missing.
   */
  counts(scope: ScopeValues): TypeCount[] {
    return this.db
      .prepare<unknown[], TypeCount>(
        `SELECT media_type AS type, count(*) AS count, total(size) AS bytes FROM (
           SELECT media_type, size FROM ${OWN} WHERE ${IN_OWN_SCOPE}
           UNION ALL SELECT media_type, size FROM ${SHARED} WHERE ${IN_SHARED_SCOPE}
         ) GROUP BY media_type`,
      )
      .all(scope);
  }

  /** Tags that people gave in the catalog, favourites and the time of its discovery stay with a file. */
  savePoolFile({ userId, teamId }: ScopeValues, file: PoolFile): void {
    // A file is known again by account, team, source and relative path. For no team, team_scope
    // holds 0, because nulls never conflict with each other in a unique index and each scan would
    // add the file anew. A known file that was offline becomes ready again, and its tags are
    // replaced only while they are '[]'.
    this.db
      .prepare(
        `INSERT INTO ${OWN} AS item (media_id, user_id, team_id, team_scope, name, relative_path, absolute_path,
           virtual_folder, media_type, mime_type, size, tags, modified_at, source, indexed_at)
         VALUES (@media_id, @userId, @teamId, ifnull(@teamId, 0), @name, @relative_path, @absolute_path,
           @virtual_folder, @media_type, @mime_type, @size, @tags, @modified_at, @source, CURRENT_TIMESTAMP)
         ON CONFLICT (user_id, team_scope, source, relative_path) DO UPDATE SET media_id = excluded.media_id,
           name = excluded.name, absolute_path = excluded.absolute_path, virtual_folder = excluded.virtual_folder,
           media_type = excluded.media_type, mime_type = excluded.mime_type, size = excluded.size,
           tags = iif(item.tags = '[]', excluded.tags, item.tags), modified_at = excluded.modified_at,
           status = 'ready', indexed_at = CURRENT_TIMESTAMP, updated_at = CURRENT_TIMESTAMP`,
      )
      .run({ ...file, userId, teamId });
  }

  /** Null for what isn't there any more. */
  poolFile(id: number, scope: ScopeValues): { path: string; mediaType: string } | null {
    const file = this.db
      .prepare<unknown[], { path: string; mediaType: string }>(
        `SELECT absolute_path AS path, media_type AS mediaType FROM ${OWN}
         WHERE id = @id AND ${IN_OWN_SCOPE} AND status <> 'offline' AND absolute_path <> ''`,
      )
      .get({ ...scope, id });
    return file ?? null;
  }

  /**
   * Offline files are among them, as the status isn't asked.
   */
  poolFiles(scope: ScopeValues): { id: number; relative_path: string }[] {
    return this.db
      .prepare<unknown[], { id: number; relative_path: string }>(
        `SELECT id, relative_path FROM ${OWN} WHERE ${IN_OWN_SCOPE} AND source = 'media_pool'`,
      )
      .all(scope);
  }

  /**
   * An empty list changes nothing. The ids are not checked against a scope or source, so they
   * should come from poolFiles.
   */
  markPoolFilesOffline(ids: number[]): void {
    this.db
      .prepare(
        `UPDATE ${OWN} SET status = 'offline', updated_at = CURRENT_TIMESTAMP WHERE id IN (SELECT value FROM json_each(?))`,
      )
      .run(JSON.stringify(ids));
  }
}
