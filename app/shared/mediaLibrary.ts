/** What the server remembers of the account's media, and what the routes of the library take and answer. */

/** `hidden` is set and cleared by people only; `missing` files were gone when their source was last listed. */
export type LibraryState = 'discovered' | 'uploaded' | 'missing' | 'hidden';

export interface MediaLibraryItem {
  id: number;
  /** Names the same file on every computer and every source. */
  mediaId: string;
  teamId: number | null;
  userId: number;
  connectionId: number;
  sourceType: string;
  /** As the source lists it (`MediaClip.path`). */
  path: string;
  name: string;
  /** The collection, with `/`; empty for none. */
  virtualFolder: string;
  tags: string[];
  source: LibraryState | (string & {});
  size: number | null;
  mimeType: string;
  duration: number | null;
  createdAt: string;
  updatedAt: string;
  uploadedAt: string | null;
}

export interface MediaLibraryFolder {
  id: number;
  teamId: number | null;
  userId: number;
  name: string;
  createdAt: string;
  updatedAt: string;
}

/** `GET media-library`: what isn't missing, by folder and name; `folders` are the names of all collections. */
export interface MediaLibraryAnswer {
  success: true;
  items: MediaLibraryItem[];
  folders: string[];
}

/** A file of a listing, as `POST media-library/sync` reads it: send no more than this of a clip. */
export interface ListedMedia {
  connectionId: number;
  path: string;
  name?: string;
  mediaId?: string;
  /** Missing: the library keeps the collection that it knows. */
  virtualFolder?: string;
  size?: number;
  mimeType?: string;
  duration?: number | null;
}

/** `POST media-library/sync`, after a listing has changed. Its answer is a `MediaLibrarySyncAnswer`. */
export interface MediaLibrarySync {
  items: ListedMedia[];
  folders?: string[];
  /** Every source that was listed, also an empty one. */
  connectionIds?: number[];
  /** The given folders are all there are. */
  replaceFolders?: boolean;
  /** False for a listing that was cut short (10,000 files) or failed in part: what it lacks isn't missing. */
  markMissing?: boolean;
}

export interface MediaLibrarySyncAnswer extends MediaLibraryAnswer {
  syncedItems: number;
  syncedFolders: number;
  missingItems: number;
}

/** `PATCH :id/media-library`: only what is given changes. Another folder moves the file itself, where that can be. */
export interface MediaChange {
  path: string;
  name?: string;
  virtualFolder?: string;
  tags?: string[];
  /** `hidden` or `discovered`. */
  source?: LibraryState;
}

export interface MediaChangeAnswer {
  success: true;
  item: MediaLibraryItem;
  folders: string[];
}

/** `POST :id/media-library/upload`, a form with up to 20 `files`, `folder` and `tags`. */
export interface MediaUploadAnswer {
  success: true;
  items: MediaLibraryItem[];
}

/** `POST media-library/publish-playlist`: puts the media of a rundown where every playout machine reaches them. */
export interface PublishRequest {
  mediaIds?: string[];
  /** As rows have them: each goes as it is in its place now, or under its former id when it isn't there. */
  files?: { connectionId: number; path: string; name?: string; mediaId?: string }[];
  /** Missing: every source can be a target. */
  targetConnectionIds?: number[];
  /** Those that the page believes to be on a target already: they are looked at first. */
  availableSharedMediaIds?: string[];
  /** Copied from a folder of this computer even when there are other copies. */
  forceUploadMediaIds?: string[];
  /** No `libraryChanged` for each file. */
  deferLibraryChanged?: boolean;
}

/** With 409 and `success: false` some are missing, and `error` says how many; the others are done. */
export interface PublishAnswer {
  success: boolean;
  error?: string;
  published: MediaLibraryItem[];
  available: { mediaId: string; name: string; path: string; connectionId: number }[];
  missing: { mediaId: string; name: string; reason: string }[];
}

/** `POST :id/media-library/transfer`: copies a file of that source to another one. */
export interface TransferRequest {
  destinationId: number;
  path: string;
  mediaId: string;
  name?: string;
}

export interface TransferAnswer {
  success: true;
  /** It was there before. */
  alreadyAvailable?: true;
  confirmation: MediaLibraryItem;
}

/** The event `libraryChanged`: open lists of media load again. */
export type LibraryChange = { connectionId: number } & (
  | { action: 'upload'; paths: string[] }
  | { action: 'folderCreated'; folder?: string }
  | { action: 'metadata' | 'delete'; path: string }
  | { action: 'delete'; paths: string[] }
  | { action: 'move'; from: string; to: string }
  | { action: 'playlist-media-published'; path: string; mediaId: string }
  /** It leads somewhere else now, or was deleted. */
  | { action: 'connection' }
);

export type LibraryChangedEvent = LibraryChange & { timestamp: number };
