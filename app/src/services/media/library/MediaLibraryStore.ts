/*
 * Offers an account's media library to the rest of the server, with user and team together as the
 * scope of nearly every call. Rows come from the repository and leave in the public form. Changes
 * to an item read what is known, fill the gaps from it, write the row and read it back. Listings
 * and folder names go through LibrarySync, which works on the same repository, so both follow the
 * same rules for names.
 */
import { setImmediate } from 'node:timers/promises';
import type { MediaLibraryFolder, MediaLibraryItem } from '../../../../shared/mediaLibrary.ts';
import type { Connection } from '../../../database/connection.ts';
import { type LibraryScope, MediaLibraryRepository } from '../../../repositories/media/MediaLibraryRepository.ts';
import { refusal } from '../../../utils/errors.ts';
import { asText } from '../../../utils/looseValues.ts';
import { buildStableMediaId } from '../mediaId.ts';
import { LibrarySync, type SentListing } from './LibrarySync.ts';
import { publicMediaLibraryFolder, publicMediaLibraryItem } from './publicForms.ts';
import {
  fileNameOf,
  folderList,
  normalizeMediaId,
  normalizeNullableString,
  normalizeOptionalNumber,
  normalizeTags,
  normalizeVirtualFolder,
} from './values.ts';

/** What is known of a file beside its place. What is missing stays as it was. */
export interface MediaMetadata {
  /**
   * Used before a known or derived id, provided that normalizeMediaId accepts it.
   */
  mediaId?: unknown;
  /**
   * Left out, the known name stays; given but blank, the name of the file takes its place.
   */
  name?: unknown;
  virtualFolder?: unknown;
  tags?: unknown;
  source?: unknown;
  size?: unknown;
  mimeType?: unknown;
  duration?: unknown;
  /**
   * Stored as given, unlike the other fields, which are normalized first.
   */
  uploadedAt?: string;
}

/**
 * Entries per read: 120 ids are fetched as 50, 50 and 20.
 */
const SLICE = 50;

/** What an account knows of the files in its sources: names, collections, tags, and which file is which. */
export class MediaLibraryStore {
  private readonly library: MediaLibraryRepository;
  private readonly sync: LibrarySync;

  constructor(db: Connection) {
    this.library = new MediaLibraryRepository(db);
    this.sync = new LibrarySync(db, this.library);
  }

  /** By folder and name. Thousands of entries are read a few at a time, so that the outputs keep their turns. */
  async listMediaLibraryItems(
    userId: number,
    teamId: number | null = null,
    { includeMissing = false } = {},
  ): Promise<MediaLibraryItem[]> {
    // The ids are settled here in one query and the rows follow later, so a file added in the
    // meantime is not in this answer.
    const ids = this.library.ids({ userId, teamId }, includeMissing);
    const items: MediaLibraryItem[] = [];
    for (let first = 0; first < ids.length; first += SLICE) {
      // Waiting before the read, not after it, also keeps the first slice out of the caller's own
      // turn.
      await setImmediate();
      items.push(...this.library.byIds(ids.slice(first, first + SLICE)).map(publicMediaLibraryItem));
    }
    return items;
  }

  /**
   * Gives the stored folders alone; a collection that is merely named by a file appears in
   * buildVirtualFolderList instead.
   */
  listMediaLibraryFolders(userId: number, teamId: number | null = null): MediaLibraryFolder[] {
    return this.library.folders({ userId, teamId }).map(publicMediaLibraryFolder);
  }

  /** The names of all collections: those that people made, and those that visible files lie in. */
  buildVirtualFolderList(userId: number, teamId: number | null = null): string[] {
    const scope = { userId, teamId };
    const made = this.library.folders(scope).map(({ name }) => name);
    return folderList([...made, ...this.library.collectionsInUse(scope)]);
  }

  /**
   * Null when nothing is left of the name after normalizing. A folder known in another case is
   * renamed, not doubled.
   */
  upsertMediaLibraryFolder(userId: number, teamId: number | null, folderName: unknown): MediaLibraryFolder | null {
    const name = normalizeVirtualFolder(folderName);
    if (!name) return null;
    this.sync.saveFolders({ userId, teamId }, [name]);
    // The exact comparison finds it because saveFolders has just created the folder under this
    // name or renamed it to this writing.
    const stored = this.library.matchingFolders({ userId, teamId }).find((folder) => folder.name === name);
    return publicMediaLibraryFolder(stored!);
  }

  /**
   * The folders are read after the run is over, so they include what this listing added, renamed
   * or removed.
   */
  async syncMediaLibraryStructure(userId: number, teamId: number | null, listing: SentListing) {
    const counts = await this.sync.run({ userId, teamId }, listing);
    return { ...counts, folders: this.listMediaLibraryFolders(userId, teamId) };
  }

  getMediaLibraryItem(
    userId: number,
    teamId: number | null,
    connectionId: number,
    mediaPath: string,
  ): MediaLibraryItem | null {
    // Paths are trimmed here as they are when an item is written; otherwise a path with a blank at
    // its end would not find its row.
    const stored = this.library.find({ userId, teamId }, connectionId, mediaPath.trim());
    return stored ? publicMediaLibraryItem(stored) : null;
  }

  upsertMediaLibraryItem(
    userId: number,
    teamId: number | null,
    connectionId: number,
    mediaPath: string,
    metadata: MediaMetadata,
  ): MediaLibraryItem {
    // Trimmed before the check, so a path of blanks is refused as well.
    const path = mediaPath.trim();
    if (!path) throw refusal('Media path required');
    const scope: LibraryScope = { userId, teamId };
    const known = this.getMediaLibraryItem(userId, teamId, connectionId, path);
    const media = columnsOf(path, known, metadata);
    if (known) this.library.update(known.id, media);
    else this.library.create(scope, connectionId, path, media);
    // Read back rather than put together from the input, so the caller also gets what the row
    // holds beyond the given metadata.
    return this.getMediaLibraryItem(userId, teamId, connectionId, path)!;
  }

  /** All that is known of a file goes with it. */
  moveMediaLibraryItem(userId: number, teamId: number | null, connectionId: number, from: string, to: string): void {
    this.library.move({ userId, teamId }, connectionId, from.trim(), to.trim());
  }

  /**
   * Takes no user or team: the move goes by the source alone. The paths are passed on untrimmed,
   * unlike those of single files.
   */
  moveMediaFolder(connectionId: number, from: string, to: string): void {
    this.library.moveFolder(connectionId, from, to);
  }

  deleteMediaLibraryItem(userId: number, teamId: number | null, connectionId: number, mediaPath: string): boolean {
    return this.library.delete({ userId, teamId }, connectionId, mediaPath.trim());
  }
}

/**
 * Builds the columns for both update and create. The media id is the given one, else the known
 * one, else derived from path and size, so a stored id outlives a changed size here unless the
 * caller sends another.
 */
function columnsOf(path: string, known: MediaLibraryItem | null, given: MediaMetadata) {
  const size = normalizeOptionalNumber(given.size);
  // A blank source counts as not given, so a hidden file stays hidden when just its tags are
  // changed.
  const source = asText(given.source).trim() || known?.source || 'discovered';
  const name = given.name === undefined && known ? known.name : asText(given.name).trim();
  // Undefined alone means "keep"; null or an empty text goes on to be normalized and so replaces
  // the known folder.
  const folder = given.virtualFolder === undefined ? known?.virtualFolder : given.virtualFolder;
  // The same rule as for the folder: an empty list removes the tags, leaving them out keeps them.
  const tags = given.tags === undefined ? known?.tags : given.tags;
  return {
    media_id:
      normalizeMediaId(given.mediaId) ?? known?.mediaId ?? buildStableMediaId({ path, size: size ?? known?.size }),
    name: name || fileNameOf(path),
    virtual_folder: normalizeVirtualFolder(folder),
    tags: JSON.stringify(normalizeTags(tags)),
    source,
    size,
    mime_type: normalizeNullableString(given.mimeType),
    duration: normalizeOptionalNumber(given.duration),
    uploaded_at: given.uploadedAt ?? (source === 'uploaded' ? new Date().toISOString() : null),
  };
}
