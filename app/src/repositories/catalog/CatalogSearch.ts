import type { Connection } from '../../database/connection.ts';
import { type EntryRef, FOLDERS, IN_OWN_SCOPE, IN_SHARED_SCOPE, OWN, type ScopeValues, SHARED } from './rows.ts';

export interface CatalogFilter extends ScopeValues {
  type: string | null;
  favorite: number;
  folder: string;
  directFolderOnly: number;
  sourceKey: string | null;
  sharedOnly: number;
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

/** Where a file lies by its path, and by the folder in which its source shows it. */
export type PlaceRule = (relativePath: string, virtualFolder: string) => string;

/** What lies in one folder, those below it left aside. */
export interface Place {
  path: string;
  count: number;
  /** Milliseconds since the epoch. */
  created: number | null;
  changed: number | null;
  /** The first of its files, pictures before clips: texts that sort as they are, which `previewRef` reads. */
  previews: string[];
}

/** Both forms of stored times as one number; 0 for none that can be read. */
export const timeOf = (column: string): string => `ifnull(julianday(${column}), 0)`;

const FITS = `(NOT @searched OR fits(name || char(10) || relative_path || char(10) || tags))
  AND (@type IS NULL OR media_type = @type) AND favorite >= @favorite AND CASE
  WHEN @directFolderOnly THEN ifnull(virtual_folder, '') = @folder
  WHEN @folder = '' THEN 1
  ELSE virtual_folder = @folder OR substr(virtual_folder, 1, length(@folder) + 1) = @folder || '/' END`;
const VISIBLE = `${IN_SHARED_SCOPE} AND status = 'ready' AND (@sourceKey IS NULL OR source_key = @sourceKey)`;
const SORTED_BY = 'id, name, favorite, duration, created_at, updated_at';

/** Pictures first, then clips, each by name. */
const PREVIEW_ORDER = `CASE media_type WHEN 'image' THEN 0 WHEN 'video' THEN 1 ELSE 2 END || lower(name) || char(1) ||
  substr('00000000000' || id, -12)`;
const MOST_PREVIEWS = 4;
const ID_DIGITS = 12;

/** Answers what lists show. The two tables are one in every question, so that an order has no seams. */
export class CatalogSearch {
  private rules?: TextRules;
  private placeRule?: PlaceRule;

  constructor(private readonly db: Connection) {
    const isPure = { deterministic: true };
    db.function('fits', isPure, (lines) => Number(this.rules!.fits(String(lines))));
    db.function('rank_of', isPure, (name) => this.rules!.rank(String(name)));
    db.function('sorting_form', isPure, (name) => this.rules!.sortingForm(String(name)));
    db.function('place_of', isPure, (path, folder) => this.placeRule!(String(path), String(folder ?? '')));
    db.aggregate('first_previews', {
      start: (): string[] => [],
      step: (first: string[], next) => keepFirst(first, String(next)),
      result: (first: string[]) => JSON.stringify(first),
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

  /** Every folder that has files. */
  places(scope: ScopeValues, sourceKey: string | null, rule: PlaceRule): Place[] {
    this.placeRule = rule;
    return this.db
      .prepare<unknown[], Omit<Place, 'previews'> & { previews: string }>(
        `SELECT place_of(relative_path, virtual_folder) AS path, count(*) AS count,
           ${millisecondsOf('min', 'created_at')} AS created, ${millisecondsOf('max', 'changed_at')} AS changed,
           first_previews(preview) AS previews
         FROM (
           SELECT relative_path, virtual_folder, created_at, ifnull(nullif(modified_at, ''), updated_at) AS changed_at,
             '0' || ${PREVIEW_ORDER} AS preview
           FROM ${OWN} WHERE @sourceKey IS NULL AND ${IN_OWN_SCOPE} AND status <> 'offline'
           UNION ALL
           SELECT relative_path, virtual_folder, created_at, updated_at, '1' || ${PREVIEW_ORDER}
           FROM ${SHARED} WHERE ${VISIBLE}
         ) GROUP BY 1`,
      )
      .all({ ...scope, sourceKey })
      .map((place) => ({ ...place, previews: JSON.parse(place.previews) }));
  }

  /** Every folder that sources told of, also those without files. */
  toldFolders(scope: ScopeValues, sourceKey: string | null): { path: string; changed: number | null }[] {
    return this.db
      .prepare<unknown[], { path: string; changed: number | null }>(
        `SELECT folder_path AS path, ${millisecondsOf('max', 'updated_at')} AS changed FROM ${FOLDERS}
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

const millisecondsOf = (which: 'min' | 'max', column: string) =>
  `CAST(round((${which}(julianday(${column})) - 2440587.5) * 86400000) AS INTEGER)`;

export const firstPreviews = (previews: string[]): string[] => previews.sort().slice(0, MOST_PREVIEWS);

function keepFirst(first: string[], next: string): string[] {
  return first.length === MOST_PREVIEWS && next >= first.at(-1)! ? first : firstPreviews([...first, next]);
}

export const previewRef = (preview: string): EntryRef => ({
  isShared: preview.startsWith('1'),
  id: Number(preview.slice(-ID_DIGITS)),
});
