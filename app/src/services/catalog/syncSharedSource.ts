/*
 * Brings the stored entries of one shared source in line with a listing of its files and folders.
 * The listing is checked and cleaned first, then gathered in a SnapshotMerge, and from there
 * written in slices: folders, then files, then what is gone. The helpers below turn loosely typed
 * input into rows or drop it, so a bad entry costs itself and not the whole sync.
 */
import { setImmediate } from 'node:timers/promises';
import type { Connection } from '../../database/connection.ts';
import { type SnapshotFile, SnapshotMerge, type SnapshotSource } from '../../repositories/catalog/SnapshotMerge.ts';
import { refusal } from '../../utils/errors.ts';
import { asText, isNothing, limited, numericReading, recordOf } from '../../utils/looseValues.ts';
import { listOf, normalizeMediaId } from '../media/library/values.ts';
import { buildStableMediaId } from '../media/mediaId.ts';
import { folderPath } from './folders.ts';
import { mediaType, mimeType, normalizeDate, normalizeTags, scopeKey, scopeOf } from './values.ts';
import { writeInTurns } from './writeInTurns.ts';

/** A listing as a page sent it, of a source that is known here. */
export interface SharedSourceListing {
  userId: unknown;
  teamId?: unknown;
  /**
   * Has to be 64 lower-case hex digits, which is the form that sourceKeyForConnection returns.
   */
  sourceKey: string;
  sourceType?: string;
  sourceName: string;
  items: unknown;
  folders?: unknown;
  /**
   * Left out, it counts as true: files that the listing lacks then go offline.
   */
  completeScan?: boolean;
  /**
   * Left out, it counts as false, and no folder is deleted.
   */
  completeFolderScan?: boolean;
  unverifiedPaths?: unknown;
}

const MOST_ITEMS = 20_000;
const LONGEST_NAME = 240;
const LONGEST_SOURCE_NAME = 160;
/** So many files are read before other questions have their turn. */
const SLICE = 500;

/**
 * Takes over what a source has. All of it is examined before the first entry is written, and what a listing lacks goes
 * last: one that is cut off has brought some files and taken none.
 */
export async function syncSharedSource(
  db: Connection,
  listing: SharedSourceListing,
): Promise<{ syncedItems: number; sourceKey: string }> {
  const source = sourceOf(listing);
  const items = listOf(listing.items);
  const unverified = listOf(listing.unverifiedPaths).filter((path) => typeof path === 'string');
  // Both limits are tested before the merge begins, so a refused listing changes nothing.
  if (items.length > MOST_ITEMS) throw refusal('Media source scan exceeds the 20,000 item limit');
  if (unverified.length > MOST_ITEMS) throw refusal('Media source verification exceeds the 20,000 item limit');
  const folders = withAncestors(listOf(listing.folders).map(sentFolder));

  const merge = new SnapshotMerge(db);
  merge.begin();
  merge.addUnverified(unverified);
  for (let first = 0; first < items.length; first += SLICE) {
    // fileOf returns an array of one or none, and flatMap makes unusable entries vanish. 1,200
    // items take three rounds, with a pause for the event loop after each.
    merge.add(items.slice(first, first + SLICE).flatMap(fileOf));
    await setImmediate();
  }
  const { paths, places } = merge.gathered();
  await writeInTurns(db, folders, (slice) => merge.saveFolders(source, slice));
  // The merge gets the first and last place of a slice as its bounds, not the places between them.
  await writeInTurns(db, places, (slice) => merge.merge(source, slice[0]!, slice.at(-1)!));
  // A partial scan proves nothing about what it lacks, so this skips the folders too, even if
  // their own scan was complete.
  if (listing.completeScan !== false) {
    await writeInTurns(db, merge.missing(source), (ids) => merge.markOffline(ids));
    // Without an array of folders, listOf can't tell "none sent" from "none there", so deletion
    // needs both conditions.
    const isComplete = Array.isArray(listing.folders) && listing.completeFolderScan === true;
    const gone = isComplete ? merge.foldersBeside(source, folders) : [];
    await writeInTurns(db, gone, (ids) => merge.deleteFolders(ids));
  }
  // Counts what the merge gathered, not `items.length`, which includes the entries that fileOf
  // dropped.
  return { syncedItems: paths, sourceKey: source.sourceKey };
}

function sourceOf({ sourceKey, sourceType, sourceName, ...listing }: SharedSourceListing): SnapshotSource {
  const { userId, teamId } = scopeOf(listing.userId, listing.teamId);
  if (userId === null || !/^[\da-f]{64}$/.test(sourceKey)) throw refusal('Invalid shared media source');
  return {
    scopeKey: scopeKey({ userId, teamId }),
    userId,
    teamId,
    sourceKey,
    sourceType: sourceType || 'tricaster',
    sourceName: sourceName.trim().slice(0, LONGEST_SOURCE_NAME) || 'Media source',
  };
}

/** Nothing for what is no media file, or lies outside its source. */
function fileOf(sent: unknown): SnapshotFile[] {
  const item = recordOf(sent);
  // Makes the path relative to its source: `\clips\a.mov` becomes `clips/a.mov`. The id, type and
  // folder below are derived from this form.
  const path = asText(item.path || item.filename)
    .replaceAll('\\', '/')
    .replace(/^\/+/, '');
  const name = (asText(item.name) || (path.split('/').at(-1) ?? '')).trim().slice(0, LONGEST_NAME);
  const type = mediaType(path);
  if (!path || path.includes('../') || !name || type === 'media') return [];
  const size = limited(item.size, 0, Number.MAX_SAFE_INTEGER, 0);
  // NaN ends as null below, which keeps an unknown duration apart from a length of 0.
  const duration = isNothing(item.duration) || item.duration === '' ? Number.NaN : numericReading(item.duration);
  const mediaId = normalizeMediaId(item.mediaId ?? item.media_id);
  return [
    {
      relative_path: path,
      media_id: mediaId ?? buildStableMediaId({ path, name, size }),
      name,
      virtual_folder: virtualFolderOf(item.virtualFolder ?? item.folder, path),
      media_type: type,
      mime_type: mimeType(path),
      size,
      duration: Number.isFinite(duration) ? duration : null,
      tags: JSON.stringify(normalizeTags(item.tags)),
      created_at: normalizeDate(item.uploadedAt ?? item.createdAt ?? item.created_at),
      changed_at: normalizeDate(item.changedAt ?? item.modifiedAt ?? item.updatedAt ?? item.updated_at),
    },
  ];
}

function virtualFolderOf(given: unknown, path: string): string {
  // Without a given folder the path supplies it: `a/b.mov` gives `a`. For `b.mov` lastIndexOf
  // returns -1, and the maximum turns that into 0; slicing to -1 would leave `b.mo` as the folder.
  const folder = folderPath(isNothing(given) ? path.slice(0, Math.max(0, path.lastIndexOf('/'))) : given);
  return folder === '.' ? '' : folder;
}

/** Nothing for what lies outside its source. */
function sentFolder(sent: unknown): string {
  const { path, name, virtualFolder } = recordOf(sent);
  const folder = folderPath(typeof sent === 'string' ? sent : path || name || virtualFolder);
  // The empty string adds nothing in withAncestors, whose inner loop doesn't run for it.
  return folder.split('/').includes('..') ? '' : folder;
}

/** `a/b/c` is in `a/b`, which is in `a`. */
function withAncestors(folders: string[]): string[] {
  const all = new Set<string>();
  for (const folder of folders) {
    // For `a/b/c` the end moves from 5 to 3 to 1, adding `a/b/c`, `a/b` and `a`, then to -1, which
    // stops it. The set keeps an ancestor shared by several folders once.
    for (let end = folder.length; end > 0; end = folder.lastIndexOf('/', end - 1)) all.add(folder.slice(0, end));
  }
  return [...all];
}
