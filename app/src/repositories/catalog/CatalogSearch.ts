import type { Connection } from '../../database/connection.ts';
import { type EntryRef, FOLDERS, IN_OWN_SCOPE, IN_SHARED_SCOPE, OWN, type ScopeValues, SHARED } from './rows.ts';

export interface CatalogFilter extends ScopeValues {
  type: string | null;
  favorite: number;
  folder: string;
  directFolderOnly: number;
  sourceKey: string | null;
  sharedOnly: number;
  /** Where the pool is, with a slash at its end. What lies in folders that it has left isn't gone. */
  poolFolder: string;
  /** Whether texts matter at all. */
  searched: number;
}

/** How the lines of a file (name, path, tags) and its name are judged. SQLite itself knows no letters beyond ASCII. */
export interface TextRules {
  fits(lines: string): boolean;
  /** How well a name fits: the lower the better. */
  rank(name: string): number;
  sortingForm(name: string): string;
}

/** What folders count of a file. Times are milliseconds since the epoch. */
export type TakeFile = (
  /** Those of the pool before others, pictures before clips. */
  order: number,
  id: number,
  name: string,
  path: string,
  /** Where its source shows it, if its path doesn't say. */
  folder: string | null,
  created: number | null,
  changed: number | null,
) => void;

/** Files of the pool have an order below this one, all others from it on. */
export const FIRST_SHARED = 3;

/** Both forms of stored times as one number; 0 for none that can be read. */
export const timeOf = (column: string): string => `ifnull(julianday(${column}), 0)`;

const FITS = `(NOT @searched OR fits(name || char(10) || relative_path || char(10) || tags))
  AND (@type IS NULL OR media_type = @type) AND favorite >= @favorite AND CASE
  WHEN @directFolderOnly THEN ifnull(virtual_folder, '') = @folder
  WHEN @folder = '' THEN 1
  ELSE virtual_folder = @folder OR substr(virtual_folder, 1, length(@folder) + 1) = @folder || '/' END`;
const VISIBLE = `${IN_SHARED_SCOPE} AND status = 'ready' AND (@sourceKey IS NULL OR source_key = @sourceKey)`;
const SORTED_BY = 'id, name, favorite, duration, created_at, updated_at';

const milliseconds = (column: string) => `(julianday(${column}) - 2440587.5) * 86400000`;
/** A pool puts `./` before a path that begins with a blank: that is no folder. */
const TELLS_FOLDER = "instr(relative_path, '/') > 1 AND relative_path NOT GLOB './*'";
const takeFile = (order: number, changedAt: string) => `count(take_file(
  ${order} + CASE media_type WHEN 'image' THEN 0 WHEN 'video' THEN 1 ELSE 2 END, id, lower(name), relative_path,
  iif(${TELLS_FOLDER}, NULL, virtual_folder), ${milliseconds('created_at')}, ${milliseconds(changedAt)}))`;

/** Answers what lists show. The two tables are one in every question, so that an order has no seams. */
export class CatalogSearch {
  private rules?: TextRules;
  private takeFile?: TakeFile;

  constructor(private readonly db: Connection) {
    const isPure = { deterministic: true };
    db.function('fits', isPure, (lines) => Number(this.rules!.fits(String(lines))));
    db.function('rank_of', isPure, (name) => this.rules!.rank(String(name)));
    db.function('sorting_form', isPure, (name) => this.rules!.sortingForm(String(name)));
    db.function('take_file', { varargs: true }, (...file) => {
      this.takeFile!(...(file as Parameters<TakeFile>));
      return 0;
    });
  }

  /** One page of all that fits, and how much that is. */
  page(
    filter: CatalogFilter,
    rules: TextRules,
    order: string,
    { limit, offset }: { limit: number; offset: number },
  ): { refs: EntryRef[]; total: number } {
    this.rules = rules;
    const found = `WITH found AS MATERIALIZED (
      SELECT 0 AS is_shared, ${SORTED_BY}, ifnull(nullif(modified_at, ''), updated_at) AS changed_at FROM ${OWN}
      WHERE NOT @sharedOnly AND ${IN_OWN_SCOPE} AND ${FITS}
        AND (status <> 'offline' OR substr(absolute_path, 1, length(@poolFolder)) = @poolFolder)
      UNION ALL
      SELECT 1, ${SORTED_BY}, updated_at FROM ${SHARED} WHERE ${VISIBLE} AND ${FITS})`;
    const rows = this.db
      .prepare<unknown[], { is_shared: number; id: number; total: number }>(
        `${found} SELECT is_shared, id, (SELECT count(*) FROM found) AS total FROM found
         ORDER BY ${order}, name COLLATE NOCASE, is_shared, id LIMIT @limit OFFSET @offset`,
      )
      .all({ ...filter, limit, offset });
    const total = rows[0]?.total ?? this.db.prepare(`${found} SELECT count(*) FROM found`).pluck().get(filter);
    return { refs: rows.map(({ is_shared, id }) => ({ isShared: is_shared === 1, id })), total: Number(total) };
  }

  /** Hands over every file that folders show, one by one: to read them as rows takes twice as long. */
  eachFile(scope: ScopeValues, sourceKey: string | null, take: TakeFile): void {
    this.takeFile = take;
    const changedAt = "ifnull(nullif(modified_at, ''), updated_at)";
    const own = `SELECT ${takeFile(0, changedAt)} FROM ${OWN} WHERE ${IN_OWN_SCOPE} AND status <> 'offline'`;
    const shared = `SELECT ${takeFile(FIRST_SHARED, 'updated_at')} FROM ${SHARED} WHERE ${VISIBLE}`;
    if (!sourceKey) this.db.prepare(own).get(scope);
    this.db.prepare(shared).get({ ...scope, sourceKey });
  }

  /** Every folder that sources told of, also those without files. */
  toldFolders(scope: ScopeValues, sourceKey: string | null): { path: string; changed: number | null }[] {
    return this.db
      .prepare<unknown[], { path: string; changed: number | null }>(
        `SELECT folder_path AS path, max(${milliseconds('updated_at')}) AS changed FROM ${FOLDERS}
         WHERE scope_key = @scopeKey AND (@sourceKey IS NULL OR source_key = @sourceKey) GROUP BY folder_path`,
      )
      .all({ ...scope, sourceKey });
  }

  /** The tags as they are stored, and how many files have exactly these. */
  tags(
    filter: Pick<CatalogFilter, keyof ScopeValues | 'type' | 'sourceKey' | 'sharedOnly'>,
  ): { tags: string; count: number }[] {
    const tagged = "tags <> '[]' AND (@type IS NULL OR media_type = @type)";
    return this.db
      .prepare<unknown[], { tags: string; count: number }>(
        `SELECT tags, count(*) AS count FROM (
           SELECT tags FROM ${OWN} WHERE NOT @sharedOnly AND ${IN_OWN_SCOPE} AND ${tagged}
           UNION ALL SELECT tags FROM ${SHARED} WHERE ${VISIBLE} AND ${tagged}
         ) GROUP BY tags`,
      )
      .all(filter);
  }

  /** Differs after each change of this connection, the only one that changes entries, and after new entries of others. */
  version(): string {
    const sql = `SELECT total_changes() || ' ' || ifnull(group_concat(seq), '') FROM sqlite_sequence WHERE name LIKE 'media_catalog%'`;
    return String(this.db.prepare(sql).pluck().get());
  }
}
