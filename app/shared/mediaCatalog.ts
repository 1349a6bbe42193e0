/**
 * The media catalog: the files of every source in one list. What the routes below `/api/media-server/catalog` take and
 * answer. Times are UTC, written either "2026-01-31 18:00:00" or in ISO form.
 */
import type { MediaType, SourceType } from './media.ts';

/** So many entries one answer has at the most. */
export const LARGEST_PAGE = 200;

export type CatalogSourceType = Exclude<SourceType, 'blackmagic_atem'>;

/** What an entry has wherever it stands. */
interface CatalogEntry {
  media_id: string;
  name: string;
  /** Below the root of its source, with `/`. */
  relative_path: string;
  /** The folder of the file in its source, with `/`; empty at the root. */
  virtual_folder: string;
  media_type: MediaType;
  /** Seconds. */
  duration: number | null;
  tags: string[];
  favorite: boolean;
  created_at: string;
  updated_at: string;
  changed_at: string;
  connectionName: string;
}

interface ListedEntry {
  mime_type: string;
  size: number;
  /** An `offline` file was gone when its source was last looked through. Only those of the pool are still listed. */
  status: 'ready' | 'offline';
  indexed_at: string | null;
}

/** A file of this desktop's own pool. */
interface OwnEntry extends CatalogEntry {
  id: number;
  source: string;
  /** The pool as a media source; null while it is none. */
  connectionId: number | null;
  sourceType: 'local_folder';
  thumbnailUrl: string;
}

/** A file that another source listed. No connection belongs to it: the source's snapshot told which `sourceKey` it has. */
interface SharedEntry extends CatalogEntry {
  id: `shared_${number}`;
  source: 'shared_connection';
  source_key: string;
  source_type: CatalogSourceType;
  source_name: string;
  connectionId: null;
  sourceType: CatalogSourceType;
  sourceKey: string;
  thumbnailUrl: '';
}

export type OwnCatalogItem = OwnEntry &
  ListedEntry & { width: number | null; height: number | null; hash: string | null };
export type SharedCatalogItem = SharedEntry &
  ListedEntry & { scope_key: string; team_id: number | null; owner_user_id: number };
export type MediaCatalogItem = OwnCatalogItem | SharedCatalogItem;

/** Without a search, `relevance` has favourites first, then what changed last. */
export type CatalogOrder =
  | 'relevance'
  | 'created-desc'
  | 'added-desc'
  | 'added-asc'
  | 'changed-desc'
  | 'name-asc'
  | 'name-desc'
  | 'length-asc'
  | 'length-desc';

/** `GET catalog?…`: what the page of a list is asked with. Its answer is a `MediaCatalogAnswer`. */
export interface MediaCatalogQuery {
  /** Words, all of which must be in the name, the path or the tags; `#live` is a whole tag. */
  q?: string;
  /** `collection`: only the folders, all of them at once. */
  type?: MediaType | 'graphics' | 'collection';
  sort?: CatalogOrder;
  folder?: string;
  favorite?: boolean;
  /** Not what lies in folders of the folder; without a folder: only what lies at a root. */
  directFolderOnly?: boolean;
  /** 1 to 200; 60 when missing. */
  limit?: number;
  offset?: number;
  /** Only what snapshots brought, of the source `connectionId`, which is required with it. */
  sharedOnly?: boolean;
  connectionId?: number;
  /** Only the files of this desktop's own pool. */
  ownOnly?: boolean;
}

export interface MediaCatalogPage {
  items: MediaCatalogItem[];
  total: number;
  limit: number;
  offset: number;
  /** Where the next page begins; null on the last one. */
  nextOffset: number | null;
  /** The folders in the folder that was asked for, whatever the search. */
  collections: MediaCatalogCollection[];
  /** The most frequent tags, at most 8. */
  quickFilters: MediaQuickFilter[];
}

export type MediaCatalogAnswer = { success: true } & MediaCatalogPage;

export interface MediaCatalogCollection {
  name: string;
  path: string;
  /** Files in it and in all folders below. */
  count: number;
  created_at: string | null;
  changed_at: string | null;
  /** At most 4 of them, pictures first. */
  previewItems: (OwnEntry | SharedEntry)[];
}

export interface MediaQuickFilter {
  tag: string;
  count: number;
}

/** How the pool is being looked through, or was the last time. */
export interface CatalogScanState {
  running: boolean;
  startedAt: string | null;
  finishedAt: string | null;
  scanned: number;
  indexed: number;
  error: string | null;
}

export interface MediaCatalogStats {
  total: number;
  bytes: number;
  types: { [type in MediaType]?: { count: number; bytes: number } };
  scan: CatalogScanState;
}

/** `GET catalog/stats`. */
export type MediaCatalogStatsAnswer = { success: true } & MediaCatalogStats;

/** `POST catalog/sync` looks through the pool's folder. With 200 and `accepted: false` somebody has begun it already. */
export interface CatalogScanAnswer {
  success: true;
  accepted: boolean;
  scan: CatalogScanState;
}

/** A file of a listing, as a snapshot has it. */
export interface SnapshotItem {
  /** Below the source's root, with `/`. */
  path: string;
  name?: string;
  size?: number;
  mediaId?: string;
  virtualFolder?: string;
  duration?: number | null;
  /** Only for an entry that has none. */
  tags?: readonly string[];
  /** Milliseconds since the epoch, or ISO text. */
  createdAt?: number | string;
  changedAt?: number | string;
}

/** `POST catalog/connection-sync`, after a source was listed: the catalog takes over what it has. */
export interface SharedSourceSnapshot {
  connectionId: number;
  /** At most 20,000. */
  items: SnapshotItem[];
  folders?: string[];
  /** False when something failed or was cut short: otherwise files that aren't here are gone. */
  completeScan: boolean;
  /** `folders` are all there are. */
  completeFolderScan?: boolean;
  /** Of a record library: files that are left as they are. */
  unverifiedPaths?: string[];
}

export interface SnapshotAnswer {
  success: true;
  syncedItems: number;
  sourceKey: string;
}

/** `PATCH catalog/:id`: only what is given changes. Its answer has the whole item. */
export interface CatalogChange {
  name?: string;
  tags?: string[];
  favorite?: boolean;
}

export interface CatalogChangeAnswer {
  success: true;
  item: MediaCatalogItem;
}

/** What `libraryChanged` tells of the catalog, to the pages of the pool's owner only. */
export type CatalogNews =
  { action: 'sharedCatalogSynced'; sourceKey: string } | { action: 'catalogItemUpdated'; mediaId: string };

export type CatalogChangedEvent = CatalogNews & { timestamp: number };
