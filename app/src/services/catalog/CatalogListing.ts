/*
 * Answers what the catalog lists: the loose question becomes search words, a filter, a range and a
 * sorting; the search gives references for one page, and these are turned into items. Folders and
 * quick filters come along with each page. Both rest on counts that `once` keeps until the version
 * of the search changes, so kept results must be treated as read-only.
 */
import { join, sep } from 'node:path';
import type { MediaType } from '../../../shared/media.ts';
import {
  LARGEST_PAGE,
  type MediaCatalogCollection,
  type MediaCatalogPage,
  type MediaQuickFilter,
} from '../../../shared/mediaCatalog.ts';
import type { CatalogRepository } from '../../repositories/catalog/CatalogRepository.ts';
import type { CatalogFilter, CatalogSearch } from '../../repositories/catalog/CatalogSearch.ts';
import type { ScopeValues } from '../../repositories/catalog/rows.ts';
import { asText, limited, numericReading } from '../../utils/looseValues.ts';
import { folderPath, foldersBelow, foldersWithFiles } from './folders.ts';
import { type SearchWords, searchWords, sortingForm } from './folding.ts';
import { itemId, itemsOf, type PoolSource } from './items.ts';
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
/**
 * Once this many results are kept, the next question drops them all, which bounds the memory.
 */
const MOST_COUNTED = 500;
const PAGE = 60;

const { compare } = new Intl.Collator(undefined, { sensitivity: 'base' });
/**
 * Gives 1 only for `true` and `'true'`; a `'1'` gives 0.
 */
const isSet = (value: unknown) => Number(value === true || value === 'true');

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
    const filter = filterOf(question, words, pool);
    const range = rangeOf(question);
    const sort = asText(question.sort);
    const sorting = catalogSorting(sort, words.text);
    const quickFilters = this.listQuickFilters(filter);
    const folders = this.listCollections(filter, filter.sourceKey, filter.folder, pool);
    // Without a chosen sorting, or with relevance but no words, folders stay in the order of their
    // paths.
    const isOrdered = sort !== '' && (sort !== 'relevance' || words.text !== '');
    // Sorting in place doesn't touch the kept counts, as `listCollections` builds a new array each
    // time.
    const collections = isOrdered ? folders.sort(sorting.compare) : folders;
    if (asText(question.type).toLowerCase() === 'collection') {
      // Words with `#` aren't tested on folders, so a search for `#live` alone lets all of them
      // through. They come in one answer, whatever the range.
      const fitting = collections.filter(({ name, path }) => words.fitFolder(`${name} ${path}`));
      return { items: [], total: fitting.length, ...range, nextOffset: null, collections: fitting, quickFilters };
    }
    const rules = { fits: words.fitFile, rank: (name: string) => rankOf(name, words.text), sortingForm };
    const { refs, total } = this.search.page(filter, rules, sorting.order, range);
    // With 150 hits, offset 60 and 60 references the next offset is 120; from there 30 more reach
    // 150, and it is null.
    const end = range.offset + refs.length;
    const items = itemsOf(this.entries, refs, 'list', pool);
    return { items, total, ...range, nextOffset: end < total ? end : null, collections, quickFilters };
  }

  /** What a folder shows of those right below it. */
  listCollections(
    scope: ScopeValues,
    sourceKey: string | null,
    folder: string,
    pool: PoolSource | null,
  ): MediaCatalogCollection[] {
    // `folder` isn't part of the key, since what is kept covers folders at every depth and
    // `foldersBelow` picks from it anew.
    const [withFiles, told] = this.once(['folders', scope.scopeKey, scope.userId, sourceKey], () => [
      foldersWithFiles(this.search, scope, sourceKey),
      this.search.toldFolders(scope, sourceKey),
    ]);
    const folders = foldersBelow(folder, withFiles, told);
    // The previews of all folders are fetched in one go and then dealt out by id; one without an
    // item is left out.
    const refs = folders.flatMap(({ previews }) => previews);
    const items = new Map(itemsOf(this.entries, refs, 'preview', pool).map((item) => [item.id, item]));
    return folders.map(({ path, count, created, changed, previews }) => ({
      name: path.slice(path.lastIndexOf('/') + 1),
      path,
      count,
      created_at: isoTime(created),
      changed_at: isoTime(changed),
      previewItems: previews.flatMap((preview) => items.get(itemId(preview)) ?? []),
    }));
  }

  /** Tags with blanks in them can't be searched for. */
  listQuickFilters(filter: CatalogFilter): MediaQuickFilter[] {
    const { scopeKey, userId, type, sourceKey, sharedOnly } = filter;
    // Folder, favourites and search words aren't in the key: questions that differ just in these
    // get the same tags.
    return this.once(['tags', scopeKey, userId, type, sourceKey, sharedOnly], () => {
      const counts = new Map<string, number>();
      for (const { tags, count } of this.search.tags(filter)) {
        for (const tag of normalizeTags(tags)) counts.set(tag, (counts.get(tag) ?? 0) + count);
      }
      const frequent = [...counts].filter(([tag]) => !/\s/.test(tag)).map(([tag, count]) => ({ tag, count }));
      return frequent.sort((a, b) => b.count - a.count || compare(a.tag, b.tag)).slice(0, MOST_FILTERS);
    });
  }

  /**
   * The kind of count comes first in `question`, which keeps folders and tags apart in one map.
   */
  private once<Result>(question: unknown[], count: () => Result): Result {
    const version = this.search.version();
    if (version !== this.version || this.counted.size === MOST_COUNTED) this.counted.clear();
    this.version = version;
    const key = JSON.stringify(question);
    if (!this.counted.has(key)) this.counted.set(key, count());
    return this.counted.get(key) as Result;
  }
}

export function scopeValues(userId: unknown, teamId: unknown): ScopeValues {
  const scope = scopeOf(userId, teamId);
  return { ...scope, scopeKey: scopeKey(scope) };
}

/**
 * Without a pool `poolFolder` is empty; otherwise it ends in a separator, so `/pool` gives
 * `/pool/`.
 */
function filterOf(question: CatalogQuestion, words: SearchWords, pool: PoolSource | null): CatalogFilter {
  return {
    ...scopeValues(question.userId, question.teamId),
    type: mediaTypeOf(asText(question.type).toLowerCase()),
    favorite: isSet(question.favorite),
    folder: folderPath(question.folder),
    directFolderOnly: isSet(question.directFolderOnly),
    sourceKey: question.sourceKey ?? null,
    sharedOnly: isSet(question.sharedOnly),
    poolFolder: pool ? join(pool.folder, sep) : '',
    searched: Number(words.text !== ''),
  };
}

/**
 * Expects small letters. Null means that no media type was recognised, which is also the case for
 * `collection`.
 */
function mediaTypeOf(type: string): MediaType | null {
  if (type === 'graphics') return 'image';
  return ['video', 'audio', 'image', 'media'].includes(type) ? (type as MediaType) : null;
}

/**
 * A limit of 0 counts as none given and becomes 60; fractions are cut, so 20.7 gives 20.
 */
const rangeOf = ({ limit, offset }: CatalogQuestion) => ({
  limit: Math.trunc(limited(numericReading(asText(limit)) || PAGE, 1, LARGEST_PAGE, PAGE)),
  offset: Math.trunc(limited(asText(offset), 0, Number.MAX_SAFE_INTEGER, 0)),
});

/**
 * Null has to be caught first, as it would otherwise turn into the start of 1970.
 */
const isoTime = (time: number | null) => (time === null ? null : new Date(Math.round(time)).toISOString());
