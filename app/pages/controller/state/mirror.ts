import type { MediaListingAnswer } from '../../../shared/media.ts';
import { nameInCatalog, snapshotItem } from '../model/catalog.ts';
import { fileKey } from '../model/clip.ts';
import { readAgain, type Snapshot, sendSnapshot } from './catalog.ts';
import type { Connection } from './connections.ts';
import { lengthIn, lengths } from './lengths.ts';
import { library, type ToldListing } from './library.ts';
import { isOwnPool } from './pool.ts';

/** Sources give no more files and folders than this at once. */
const MOST = { files: 10_000, folders: 1200, sharedFiles: 1200 };

/** Tells the catalog what a source has, once the library knows it, when that is something new. */
export async function mirror(source: Connection, told: ToldListing): Promise<void> {
  const snapshot = snapshotOf(source, told.listing);
  // Lengths that were found out meanwhile go along, but are no reason to send thousands of files again.
  const content = source.url + JSON.stringify(snapshot, (name, value) => (name === 'duration' ? undefined : value));
  if (told.catalog === content) return;
  told.catalog = content;
  await sendSnapshot(source, snapshot).then(readAgain, () => {
    told.catalog = ''; // the next listing tells it again
  });
}

function snapshotOf(source: Connection, { clips, folders, unverifiedPaths }: MediaListingAnswer): Snapshot {
  // The pool's own files are entries already.
  if (isOwnPool(source)) {
    return { items: [], folders: [], completeScan: true, completeFolderScan: true };
  }
  const { known } = library.get();
  const unverified = new Set(unverifiedPaths);
  const shown = clips.filter((clip) => known[fileKey(clip)]?.source !== 'hidden' && !unverified.has(clip.path));
  const completeScan = clips.length < (source.sourceType === 'media_server' ? MOST.sharedFiles : MOST.files);
  return {
    items: shown.map((clip) => snapshotItem(source, clip, known, lengthIn(lengths.get(), clip))),
    folders,
    completeScan,
    completeFolderScan: completeScan && folders.length < MOST.folders,
    unverifiedPaths: unverifiedPaths.map((path) => nameInCatalog(source, path)),
  };
}
