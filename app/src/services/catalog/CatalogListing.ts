import type { MediaType } from '../../../shared/media.ts';
import type { MediaCatalogCollection, MediaCatalogPage, MediaQuickFilter } from '../../../shared/mediaCatalog.ts';
import type { CatalogRepository } from '../../repositories/catalog/CatalogRepository.ts';
import type { CatalogFilter, CatalogSearch, FolderSummary } from '../../repositories/catalog/CatalogSearch.ts';
import type { ScopeValues } from '../../repositories/catalog/rows.ts';
import { asText, limited, numericReading } from '../../utils/looseValues.ts';
import { searchWords, sortingForm } from './folding.ts';
import { itemsOf, type PoolSource } from './items.ts';
import { catalogSorting, rankOf } from './sorting.ts';
import { normalizeTags, scopeKey, scopeOf } from './values.ts';

/** What a list is asked with, as it came. */
export interface CatalogQuestion {
  userId: unknown;
  teamId?: unknown;
  query?: unknown;
  type?: unknown;
  sort?: unknown;
  folder?: unknown;
  favorite?: unknown;
  directFolderOnly?: unknown;
  limit?: unknown;
  offset?: unknown;
  sourceKey?: string | undefined;
  sharedOnly?: unknown;
}

const MOST_FILTERS = 8;
const MOST_COUNTED = 500;
const PAGE = 60;
const LARGEST_PAGE = 200;

const { compare } = new Intl.Collator(undefined, { sensitivity: 'base' });
const isSet = (value: unknown) => Number(value === true || value === 'true');
const folderPath = (value: unknown) =>
  asText(value)
    .replaceAll('\\', '/')
    .replace(/^\/+|\/+$/g, '');

/** The lists of the catalog. What doesn't depend on the search is counted once, until something changes. */
export class CatalogListing {
  private readonly counted = new Map<string, unknown>();
  private version = '';

  constructor(
    private readonly search: CatalogSearch,
    private readonly entries: CatalogRepository,
  ) {}

  list(question: CatalogQuestion, pool: PoolSource | null): MediaCatalogPage {
    const words = searchWords(asText(question.query));
    const type = asText(question.type).toLowerCase();
    const sort = asText(question.sort);
    const filter: CatalogFilter = {
      ...scopeValues(question.userId, question.teamId),
      type: mediaTypeOf(type),
      favorite: isSet(question.favorite),
      folder: folderPath(question.folder),
      directFolderOnly: isSet(question.directFolderOnly),
      sourceKey: question.sourceKey ?? null,
      sharedOnly: isSet(question.sharedOnly),
      searched: Number(words.text !== ''),
    };
    const range = {
      limit: Math.trunc(limited(numericReading(asText(question.limit)) || PAGE, 1, LARGEST_PAGE, PAGE)),
      offset: Math.trunc(limited(asText(question.offset), 0, Number.MAX_SAFE_INTEGER, 0)),
    };
    const sorting = catalogSorting(sort, words.text);
    let collections = this.listCollections(filter, filter.sourceKey, filter.folder, pool);
    if (sort && (sort !== 'relevance' || words.text)) collections = collections.toSorted(sorting.compare);
    const quickFilters = this.listQuickFilters(filter);
    if (type === 'collection') {
      const fitting = collections.filter(({ name, path }) => words.fitFolder(`${name} ${path}`));
      return { items: [], total: fitting.length, ...range, nextOffset: null, collections: fitting, quickFilters };
    }
    const rules = { fits: words.fitFile, rank: (name: string) => rankOf(name, words.text), sortingForm };
    const { refs, total } = this.search.page(filter, rules, sorting.order, range);
    const end = range.offset + refs.length;
    const items = itemsOf(this.entries, refs, 'list', pool);
    return { items, total, ...range, nextOffset: end < total ? end : null, collections, quickFilters };
  }

  listCollections(
    scope: ScopeValues,
    sourceKey: string | null,
    folder: string,
    pool: PoolSource | null,
  ): MediaCatalogCollection[] {
    const folders = this.once(['folders', scope.scopeKey, scope.userId, sourceKey, folder], () =>
      this.foldersBelow(scope, sourceKey, folder),
    );
    return folders.map(({ name, count, created, changed, previews }) => ({
      name,
      path: folder ? `${folder}/${name}` : name,
      count,
      created_at: isoTime(created),
      changed_at: isoTime(changed),
      previewItems: itemsOf(this.entries, previews, 'preview', pool),
    }));
  }

  private foldersBelow(scope: ScopeValues, sourceKey: string | null, parent: string): FolderSummary[] {
    const start = parent && `${parent}/`;
    const found = this.search.folders(scope, sourceKey, (path, folder) => firstBelow(start, placeOf(path, folder)));
    const folders = new Map(found.map((folder) => [folder.name, folder]));
    for (const { path, changed } of this.search.toldFolders(scope, sourceKey)) {
      const name = firstBelow(start, path);
      if (name === null) continue;
      const folder = folders.get(name) ?? { name, count: 0, created: null, changed: null, previews: [] };
      if (path === start + name) folder.changed = Math.max(folder.changed ?? 0, changed ?? 0) || null;
      folders.set(name, folder);
    }
    return [...folders.values()].sort((a, b) => compare(a.name, b.name));
  }

  /** Tags with blanks in them can't be searched for. */
  listQuickFilters(filter: CatalogFilter): MediaQuickFilter[] {
    const { scopeKey, userId, type, sourceKey, sharedOnly } = filter;
    return this.once(['tags', scopeKey, userId, type, sourceKey, sharedOnly], () => {
      const counts = new Map<string, number>();
      for (const { tags, count } of this.search.tags(filter)) {
        for (const tag of normalizeTags(tags)) counts.set(tag, (counts.get(tag) ?? 0) + count);
      }
      const frequent = [...counts].filter(([tag]) => !/\s/.test(tag)).map(([tag, count]) => ({ tag, count }));
      return frequent.sort((a, b) => b.count - a.count || compare(a.tag, b.tag)).slice(0, MOST_FILTERS);
    });
  }

  private once<Result>(question: unknown[], count: () => Result): Result {
    const version = this.search.version();
    if (version !== this.version || this.counted.size === MOST_COUNTED) this.counted.clear();
    this.version = version;
    const key = JSON.stringify(question);
    if (!this.counted.has(key)) this.counted.set(key, count());
    return this.counted.get(key) as Result;
  }
}

/** The folder that a file lies in: where its path says so, or where its source shows it. */
function placeOf(relativePath: string, virtualFolder: string): string {
  const path = relativePath.replaceAll('\\', '/');
  const end = path.lastIndexOf('/');
  return end > 0 ? path.slice(path.startsWith('/') ? 1 : 0, end) : folderPath(virtualFolder);
}

/** The first part of a path below its start, or null when it lies elsewhere. */
function firstBelow(start: string, path: string): string | null {
  if (!path.startsWith(start)) return null;
  const end = path.indexOf('/', start.length);
  return path.slice(start.length, end < 0 ? undefined : end) || null;
}

export function scopeValues(userId: unknown, teamId: unknown): ScopeValues {
  const scope = scopeOf(userId, teamId);
  return { ...scope, scopeKey: scopeKey(scope) };
}

function mediaTypeOf(type: string): MediaType | null {
  if (type === 'graphics') return 'image';
  return ['video', 'audio', 'image', 'media'].includes(type) ? (type as MediaType) : null;
}

const isoTime = (time: number | null) => (time === null ? null : new Date(time).toISOString());
