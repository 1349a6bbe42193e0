/*
 * Builds the list of a TriCaster's clips from two sources: a scan of its shares and the files that
 * the device itself tells of. What the scan finds is on the disk already; what the device tells of
 * is looked up file by file and left out when it isn't there. A scanned share that can't be read
 * makes the list incomplete, while no scanned share at all, or a told file that can't be checked,
 * ends it with a refusal. Lengths are a separate step on a finished list, taken from the DDR
 * playlists, and a failure there changes nothing.
 */
import { dirname } from 'node:path';
import type { MediaClip } from '../../../../shared/media.ts';
import { parse } from '../../../parser/parse.ts';
import { isRefusal, messageOf, refusal } from '../../../utils/errors.ts';
import { statIfThere } from '../../../utils/files/onDisk.ts';
import type { TricasterConnection } from '../../switchers/TricasterConnectionService.ts';
import { askFiles } from '../fileCalls.ts';
import { listedClip } from '../listedClip.ts';
import { normalizeMediaPath } from '../mediaPaths.ts';
import { type FoundFile, listFolder, nameBelow, onDisk } from '../sources/folderListing.ts';
import { MEDIA_RESULT_LIMIT, type MediaListing } from '../sources/MediaSource.ts';
import { fetchDdrPlaylistClips, fetchDictionary } from './dictionaries.ts';
import { fromTricaster } from './filebrowser.ts';
import { resolveMediaShare, SCANNED } from './mediaShares.ts';
import { POOL, placeOf, shareOf } from './shareFiles.ts';

/** The files of a TriCaster: only those that are there, whatever it tells of deleted ones. */
export async function listFiles(connection: TricasterConnection): Promise<Pick<MediaListing, 'clips' | 'hasAllFiles'>> {
  const [{ shares, clips: shared, isWhole }, document] = await Promise.all([
    scanShares(connection),
    fetchDictionary(connection, 'filebrowser'),
  ]);
  const { id, name, target_ddr } = connection;
  const others = await parse('filebrowser', document, { id, name, target_ddr }, shares);
  // Scanned files come first, so the limit cuts told ones before them.
  const clips = [...shared, ...(await existing(connection, others))].slice(0, MEDIA_RESULT_LIMIT);
  // A list that exactly fills the limit counts as cut, since nothing tells whether more was left
  // out.
  return { clips, hasAllFiles: isWhole && clips.length < MEDIA_RESULT_LIMIT };
}

interface SharedMedia {
  shares: string[];
  clips: MediaClip[];
  /** False when one share can't be read: its files are not gone. */
  isWhole: boolean;
}

async function scanShares(connection: TricasterConnection): Promise<SharedMedia> {
  const shares: string[] = [];
  const clips: MediaClip[] = [];
  let isWhole = true;
  // One after the other, since the count so far goes into the next scan: after 30 clips from
  // Media, index 2 in Sessions becomes 32, and Sessions may add 30 fewer.
  for (const name of SCANNED) {
    try {
      const found = await scanShare(connection, name, clips.length);
      // A share that isn't there leaves the list whole; an empty one gives `[]`, which is truthy,
      // and counts as scanned.
      if (!found) continue;
      shares.push(name);
      clips.push(...found);
    } catch (error) {
      if (isRefusal(error)) throw error;
      console.warn(`[TricasterConnectionController] Could not scan ${name} share:`, messageOf(error));
      isWhole = false;
    }
  }
  if (shares.length > 0) return { shares, clips, isWhole };
  throw refusal('TriCaster SMB Media and Sessions storage could not be scanned. No unverified files were shown.', 502);
}

/** Its files, as those that come after so many others; null when there is no such share. */
async function scanShare(connection: TricasterConnection, name: string, before: number): Promise<MediaClip[] | null> {
  const share = await shareOf(connection, name);
  if (!share) return null;
  const clipOf = (file: FoundFile) => sharedClip(connection, name, share.root, { ...file, index: before + file.index });
  return (await listFolder(share, clipOf, MEDIA_RESULT_LIMIT - before)).clips;
}

function sharedClip(
  connection: TricasterConnection,
  share: string,
  root: string,
  { path: local, index, found }: FoundFile,
): MediaClip {
  const path = `D:\\${share}\\${nameBelow(root, local).replaceAll('/', '\\')}`;
  return listedClip(connection, path, index, {
    ...fromTricaster(connection),
    ...onDisk(found),
    virtualFolder: collectionOf(share, nameBelow(root, dirname(local))),
  });
}

/** What lies in the pool is in a collection; everything else is found where the TriCaster has it. */
function collectionOf(share: string, folder: string): string {
  // `Torva Media Pool/Sport` in Media gives `Sport`, while `Clips` gives `Media/Clips` and the
  // root of a share just its name.
  const [top, ...collection] = folder.split('/');
  return share === 'Media' && top === POOL ? collection.join('/') : [share, folder].filter(Boolean).join('/');
}

async function existing(connection: TricasterConnection, clips: MediaClip[]): Promise<MediaClip[]> {
  const there: MediaClip[] = [];
  const shares = new Map<string, ReturnType<typeof shareOf>>();
  // Keeps the promise by share name, so that a hundred told files on one share look for its root
  // once; a share that isn't there isn't looked for again either.
  const reachOnce: typeof shareOf = (_connection, name) => {
    const share = shares.get(name) ?? shareOf(connection, name);
    shares.set(name, share);
    return share;
  };
  for (const clip of clips) {
    // Any failure here becomes the same refusal: one share out of reach ends the listing, rather
    // than dropping its files as if they were deleted.
    const size = await sizeOf(connection, clip.path, reachOnce).catch(() => {
      const { share = 'media' } = resolveMediaShare(clip.path) ?? {};
      const unverified = `TriCaster SMB ${share} storage could not be verified. No unverified files were shown.`;
      throw refusal(unverified, 502);
    });
    // Compared with null, as a file of 0 bytes is there too.
    if (size !== null) there.push({ ...clip, size });
  }
  return there;
}

async function sizeOf(
  connection: TricasterConnection,
  mediaPath: string,
  reach: typeof shareOf,
): Promise<number | null> {
  const place = await placeOf(connection, mediaPath, reach);
  const found = place && (await askFiles(place.share.root, () => statIfThere(place.path)));
  return found?.isFile() ? found.size : null;
}

/** Lengths as far as the media players know the files. */
export async function withDurations(connection: TricasterConnection, clips: MediaClip[]): Promise<MediaClip[]> {
  try {
    const played = (await fetchDdrPlaylistClips(connection)).filter(({ duration }) => duration);
    // Both sides are normalized so that they match; a file in several playlists keeps its last
    // entry.
    const known = new Map(played.map((clip) => [normalizeMediaPath(clip.path), clip]));
    return clips.map((clip) => {
      const { duration, frameRate, index, presetIndex } = known.get(normalizeMediaPath(clip.path)) ?? {};
      if (!duration) return clip;
      return { ...clip, duration, frameRate: frameRate!, ddrPlaylistIndex: index, ddrPresetIndex: presetIndex };
    });
  } catch (error) {
    console.warn('[TricasterConnectionController] Duration enrichment failed:', messageOf(error));
    return clips;
  }
}
