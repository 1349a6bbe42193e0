/*
 * Turns stored catalog rows into the items that pages receive, and translates between item ids and
 * entry references. An own entry keeps its number as id, while a shared one gets the prefix
 * `shared_`: itemId writes this form and refOf reads it back. itemsOf fetches both kinds of rows
 * by reference and passes them through serialize or serializeShared.
 */
import type { MediaCatalogItem } from '../../../shared/mediaCatalog.ts';
import type { CatalogRepository } from '../../repositories/catalog/CatalogRepository.ts';
import type { EntryRef, OwnRow, SharedRow } from '../../repositories/catalog/rows.ts';
import { normalizeTags } from './values.ts';

/** The pool as a media source of its owner. */
export interface PoolSource {
  id: number;
  name: string;
  folder: string;
}

const flagsOf = ({ tags, favorite }: OwnRow | SharedRow) => ({ tags: normalizeTags(tags), favorite: favorite === 1 });

export const serialize = (row: OwnRow, pool: PoolSource | null) => ({
  ...row,
  ...flagsOf(row),
  thumbnailUrl: `/api/media-server/catalog/${row.id}/thumbnail`,
  connectionId: pool?.id ?? null,
  connectionName: pool?.name ?? 'Torva Media Pool',
  sourceType: 'local_folder' as const,
});

export const serializeShared = (row: SharedRow) => ({
  ...row,
  ...flagsOf(row),
  id: `shared_${row.id}` as const,
  source: 'shared_connection' as const,
  connectionId: null,
  connectionName: row.source_name,
  sourceType: row.source_type,
  sourceKey: row.source_key,
  thumbnailUrl: '' as const,
});

/** Entries as pages get them, in the order of their references. */
export function itemsOf(
  entries: CatalogRepository,
  refs: EntryRef[],
  form: 'full' | 'list' | 'preview',
  pool: PoolSource | null,
): MediaCatalogItem[] {
  const idsOf = (shared: boolean) => refs.filter(({ isShared }) => isShared === shared).map(({ id }) => id);
  const own = new Map(entries.own(idsOf(false), form).map((row) => [row.id, serialize(row, pool)]));
  const shared = new Map(entries.shared(idsOf(true), form).map((row) => [row.id, serializeShared(row)]));
  // Own and shared rows sit in separate maps, so equal numbers don't collide. Walking the
  // references restores their order, whatever order the rows came in.
  const items = refs.map(({ isShared, id }) => (isShared ? shared : own).get(id));
  // A reference without a row is dropped, so the result can be shorter than `refs`.
  return items.filter((item) => item !== undefined) as unknown as MediaCatalogItem[];
}

export const itemId = ({ isShared, id }: EntryRef): MediaCatalogItem['id'] => (isShared ? `shared_${id}` : id);

/** The entry that an id of an item names. */
export function refOf(named: unknown): EntryRef | null {
  // `shared_12` gives shared entry 12 and `12` own entry 12; `-1` or `1.5` gives null.
  const [, shared, id] = /^(shared_)?(\d+)$/.exec(String(named)) ?? [];
  return id ? { isShared: shared !== undefined, id: Number(id) } : null;
}
