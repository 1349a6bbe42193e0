import type { MediaType } from '../../../shared/media.ts';
import {
  type CatalogOrder,
  LARGEST_PAGE,
  type MediaCatalogAnswer,
  type MediaCatalogItem,
  type MediaCatalogQuery,
  type MediaQuickFilter,
} from '../../../shared/mediaCatalog.ts';
import { get, wordsOf } from '../api.ts';
import { steady } from '../steady.ts';
import { createStore } from '../store.ts';
import type { CatalogFile } from './catalogNames.ts';
import { CATALOG, filesOf } from './catalogSources.ts';
import type { Shelf } from './shelf.ts';

/** What of the catalog is wanted. */
export interface Wanted {
  text: string;
  type: MediaType | null;
  /** Only from this source. */
  source: number | null;
  /** That source is this desktop's own pool. */
  isOwnPool: boolean;
  /** The folder that is open; null: whatever folder files are in. */
  folder: string | null;
  isFavorite: boolean;
  /** Null: the newest first, and what fits a search best. */
  order: CatalogOrder | null;
}

interface Catalog extends Shelf {
  /** What these files were found by. */
  text: string;
  /** The most frequent ones. */
  tags: readonly MediaQuickFilter[];
  /** Where the next page begins; null when all are here. */
  next: number | null;
  isRead: boolean;
  problem: string;
}

export const catalog = createStore<Catalog>({
  text: '',
  files: [],
  folders: [],
  tags: [],
  next: null,
  isRead: false,
  problem: '',
});

const PAGE = 60;

let wanted: Wanted | undefined;
let isReading = false;
/** How many files are to be shown; something else is wanted by now, or the catalog has changed. */
let due = 0;

export function show(next: Wanted): void {
  wanted = next;
  due = PAGE;
  void read();
}

/** Adds the next files to those that are shown. */
export async function showMore(): Promise<void> {
  if (isReading) return;
  isReading = true;
  const { files, next } = catalog.get();
  const shown = new Set(files.map(({ id }) => id));
  for (let offset = next; offset !== null && !due; ) {
    const page = await readPage(wanted!, offset, PAGE).catch(() => null); // whoever scrolls on asks again
    if (!page || due) break;
    offset = page.nextOffset;
    const more = filesOf(page.items, wanted!.source).filter(({ id }) => !shown.has(id));
    catalog.set({ files: [...files, ...more], next: offset });
    if (more.length) break;
  }
  isReading = false;
  void read();
}

/** Tiles must not change places under a pointer that is about to press one. */
const REST_MS = 1500;
let pointedAt = Number.NEGATIVE_INFINITY;
let resting: ReturnType<typeof setTimeout> | undefined;

export function pointAtList(): void {
  pointedAt = steady();
}

/** The catalog has changed. As many files as before are shown. */
export function readAgain(): void {
  clearTimeout(resting);
  if (!wanted) return;
  const rest = pointedAt + REST_MS - steady();
  if (rest > 0 && catalog.get().files.length) {
    resting = setTimeout(readAgain, rest);
    return;
  }
  due = Math.max(due, PAGE, catalog.get().files.length);
  void read();
}

async function read(): Promise<void> {
  if (isReading) return;
  isReading = true;
  while (due) {
    const count = due;
    due = 0;
    try {
      const found = await readFiles(wanted!, count);
      if (!due) catalog.set({ ...found, isRead: true, problem: '' });
    } catch (error) {
      catalog.set({ text: wanted!.text, isRead: true, problem: wordsOf(error) });
    }
  }
  isReading = false;
}

/** The file at a place of the list that will come: whoever typed and pressed Enter at once means that one. */
export async function findFile(asked: Wanted, place: number): Promise<CatalogFile | undefined> {
  const { files = [] } = await readFiles(asked, place + 1);
  return files[place] as CatalogFile | undefined;
}

async function readFiles(asked: Wanted, count: number): Promise<Partial<Catalog>> {
  const items: MediaCatalogItem[] = [];
  let page: MediaCatalogAnswer;
  do {
    const limit = Math.min(LARGEST_PAGE, count - items.length);
    page = await readPage(asked, items.length, limit);
    items.push(...page.items);
  } while (page.nextOffset !== null && items.length < count && !due);
  const isBrowsing = asked.folder !== null && !asked.text;
  return {
    text: asked.text,
    files: filesOf(items, asked.source),
    folders: isBrowsing
      ? page.collections.map(({ name, path, count: size, previewItems }) => ({
          name,
          path,
          count: size,
          files: filesOf(previewItems, asked.source),
        }))
      : [],
    tags: page.quickFilters,
    next: page.nextOffset,
  };
}

function readPage({ text, type, source, isOwnPool, folder, isFavorite, order }: Wanted, offset: number, limit: number) {
  const query: MediaCatalogQuery = {
    offset,
    limit,
    ...(text && { q: text }),
    sort: order ?? (text ? 'relevance' : 'created-desc'),
    ...(type && { type }),
    ...(isFavorite && { favorite: true }),
    ...(source && (isOwnPool ? { ownOnly: true } : { sharedOnly: true, connectionId: source })),
    ...(folder !== null && !text && { folder, directFolderOnly: true }),
  };
  const asked = new URLSearchParams(Object.entries(query).map(([name, value]) => [name, String(value)]));
  return get<MediaCatalogAnswer>(`${CATALOG}?${asked}`);
}
