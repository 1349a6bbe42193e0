import type { MediaListingAnswer } from '../../../shared/media.ts';
import { readAgain } from './catalog.ts';
import { nameInCatalog, snapshotItem } from './catalogNames.ts';
import { type Snapshot, sendSnapshot } from './catalogSources.ts';
import type { Connection } from './connections.ts';
import { fileKey } from './files.ts';
import { lengthIn, lengths } from './lengths.ts';
import { library, type ToldListing } from './library.ts';
import { isOwnPool } from './pool.ts';

/** Tells the catalog what a source has, once the library knows it, when that is something new. */
export async function mirror(source: Connection, { listing, sent }: ToldListing): Promise<void> {
  const snapshot = snapshotOf(source, listing);
  // Lengths that were found out meanwhile go along, but are no reason to send thousands of files again.
  const content = source.url + JSON.stringify(snapshot, (name, value) => (name === 'duration' ? undefined : value));
  if (sent.catalog === content) return;
  sent.catalog = content;
  await sendSnapshot(source, snapshot).then(readAgain, () => {
    sent.catalog = ''; // the next listing tells it again
  });
}

function snapshotOf(source: Connection, { unverifiedPaths, ...listing }: MediaListingAnswer): Snapshot {
  // The pool's own files are entries already.
  if (isOwnPool(source)) {
    return { items: [], folders: [], completeScan: true, completeFolderScan: true };
  }
  const { known } = library.get();
  const unverified = new Set(unverifiedPaths);
  const shown = listing.clips.filter((clip) => known[fileKey(clip)]?.source !== 'hidden' && !unverified.has(clip.path));
  return {
    items: shown.map((clip) => snapshotItem(source, clip, known, lengthIn(lengths.get(), clip))),
    folders: listing.folders,
    completeScan: listing.hasAllFiles,
    completeFolderScan: listing.hasAllFiles && listing.hasAllFolders,
    unverifiedPaths: unverifiedPaths.map((path) => nameInCatalog(source, path)),
  };
}
