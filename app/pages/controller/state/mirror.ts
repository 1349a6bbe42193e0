import type { MediaListingAnswer } from '../../../shared/media.ts';
import type { SharedSourceSnapshot } from '../../../shared/mediaCatalog.ts';
import { nameInCatalog, snapshotItem } from '../model/catalog.ts';
import { fileKey } from '../model/clip.ts';
import { readAgain, sendSnapshot } from './catalog.ts';
import type { Connection } from './connections.ts';
import { lengthIn, lengths } from './lengths.ts';
import { library } from './library.ts';
import { isOwnPool } from './pool.ts';

/** Sources give no more files and folders than this at once. */
const MOST = { files: 10_000, folders: 1200, sharedFiles: 1200 };
const mirrored = new Map<number, string>();

/** Tells the catalog what a source has, once the library knows it, when that is something new. */
export async function mirror(source: Connection, listing: MediaListingAnswer): Promise<void> {
  const snapshot = snapshotOf(source, listing);
  const { id, url } = source;
  // Lengths that were found out meanwhile go along, but are no reason to send thousands of files again.
  const content = url + JSON.stringify(snapshot, (name, value) => (name === 'duration' ? undefined : value));
  if (mirrored.get(id) === content) return;
  mirrored.set(id, content);
  await sendSnapshot(snapshot).then(readAgain, () => mirrored.delete(id)); // the next listing tells it again
}

function snapshotOf(source: Connection, { clips, folders, unverifiedPaths }: MediaListingAnswer): SharedSourceSnapshot {
  const { id: connectionId, sourceType } = source;
  // The pool's own files are entries already.
  if (isOwnPool(source)) {
    return { connectionId, items: [], folders: [], completeScan: true, completeFolderScan: true };
  }
  const { known } = library.get();
  const unverified = new Set(unverifiedPaths);
  const shown = clips.filter((clip) => known[fileKey(clip)]?.source !== 'hidden' && !unverified.has(clip.path));
  const completeScan = clips.length < (sourceType === 'media_server' ? MOST.sharedFiles : MOST.files);
  return {
    connectionId,
    items: shown.map((clip) => snapshotItem(source, clip, known, lengthIn(lengths.get(), clip))),
    folders,
    completeScan,
    completeFolderScan: completeScan && folders.length < MOST.folders,
    unverifiedPaths: unverifiedPaths.map((path) => nameInCatalog(source, path)),
  };
}
