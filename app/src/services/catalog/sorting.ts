import type { MediaCatalogCollection } from '../../../shared/mediaCatalog.ts';
import { timeOf } from '../../repositories/catalog/CatalogSearch.ts';
import { fold } from './folding.ts';

interface CatalogSorting {
  /** For files, as an `ORDER BY` has it; files that it takes for equal are ordered by their names. */
  order: string;
  /** The same for folders. */
  compare(a: MediaCatalogCollection, b: MediaCatalogCollection): number;
}

const { compare: compareNames } = new Intl.Collator(undefined, { sensitivity: 'base' });
const byName = (a: MediaCatalogCollection, b: MediaCatalogCollection) =>
  compareNames(a.name, b.name) || compareNames(a.path, b.path);

const milliseconds = (time: string | null) => (time ? Date.parse(time) : 0);

type TimeField = 'created_at' | 'changed_at';
const byTime = (field: TimeField, direction: 1 | -1): CatalogSorting => ({
  order: `ifnull(julianday(${field}), ${timeOf('updated_at')}) ${direction === 1 ? 'ASC' : 'DESC'}`,
  compare: (a, b) => direction * (milliseconds(a[field]) - milliseconds(b[field])) || byName(a, b),
});

const newestFirst = byTime('created_at', -1);
const SORTINGS: Record<string, CatalogSorting> = {
  'created-desc': newestFirst,
  'added-desc': newestFirst,
  'added-asc': byTime('created_at', 1),
  'changed-desc': byTime('changed_at', -1),
  'name-asc': { order: 'sorting_form(name)', compare: byName },
  'name-desc': { order: 'sorting_form(name) DESC', compare: (a, b) => byName(b, a) },
  // a folder has no length
  'length-asc': { order: 'ifnull(duration, 0)', compare: byName },
  'length-desc': { order: 'ifnull(duration, 0) DESC', compare: byName },
};
const LATEST: CatalogSorting = { order: `favorite DESC, ${timeOf('updated_at')} DESC`, compare: byName };

/** How well a name fits the whole search: 0 is the same, 3 has nothing of it. */
export function rankOf(name: string, search: string): number {
  const folded = fold(name);
  if (folded === search) return 0;
  if (folded.startsWith(search)) return 1;
  return folded.includes(search) ? 2 : 3;
}

export function catalogSorting(mode: string, search: string): CatalogSorting {
  const chosen = Object.hasOwn(SORTINGS, mode) ? SORTINGS[mode] : undefined;
  if (chosen) return chosen;
  if (!search) return LATEST;
  return {
    order: 'rank_of(name)',
    compare: (a, b) => rankOf(a.name, search) - rankOf(b.name, search) || byName(a, b),
  };
}
