/*
 * Finds where this computer reaches the shares of a TriCaster and the files that it names. A path
 * is split into share and inner part, the share's root is looked up, and the two are joined only
 * within that root. No such share gives null, which callers can tell from the refusal of a path
 * that leaves its share.
 */
import { isRefusal, messageOf, refusal } from '../../../utils/errors.ts';
import { inside } from '../../../utils/files/paths.ts';
import type { TricasterConnection } from '../../switchers/TricasterConnectionService.ts';
import { resolveTricasterShareRoot } from '../../switchers/tricaster/shares.ts';
import { askFiles } from '../fileCalls.ts';
import { makeCollection } from '../sources/folderFiles.ts';
import type { SourceFolder } from '../sources/SourceFolder.ts';
import { resolveMediaShare } from './mediaShares.ts';

export const OUTSIDE = 'Media path is outside the shares of the TriCaster';
export const POOL = 'Torva Media Pool';
const MEDIA_UPLOAD_WRITE_ERROR =
  'Could not open the TriCaster Media share for upload. Enable “Share Media Folders and Buffers” on the TriCaster.';

/** Where this computer reaches a share of a TriCaster; nothing where it doesn't. */
export async function shareOf(connection: TricasterConnection, share: string): Promise<SourceFolder | null> {
  const root = await askFiles(connection.url, () => resolveTricasterShareRoot(connection, share));
  return root ? { root } : null;
}

/** Where this computer finds what a TriCaster calls by that path. */
export async function placeOf(
  connection: TricasterConnection,
  mediaPath: string,
  reach = shareOf,
): Promise<{ share: SourceFolder; path: string } | null> {
  const named = resolveMediaShare(mediaPath);
  // A path that names no share ends as null without `reach` being asked.
  const share = named && (await reach(connection, named.share));
  if (!share) return null;
  const path = inside(share.root, named.inner);
  if (path) return { share, path };
  // The share is there, but the path climbs out of it: `D:\Media\..\a.mov` arrives here as
  // `../a.mov`.
  throw refusal(OUTSIDE, 403);
}

/** The folder of a TriCaster that takes our files. */
export async function poolOf(connection: TricasterConnection): Promise<SourceFolder> {
  try {
    const share = await shareOf(connection, 'Media');
    if (share) return { root: await makeCollection(share, POOL) };
  } catch (error) {
    // A refusal keeps its own words; any other error ends in the 502 below, as a missing share
    // does.
    if (isRefusal(error)) throw error;
    console.warn('[TricasterConnectionController] Media share write path unavailable:', messageOf(error));
  }
  throw refusal(MEDIA_UPLOAD_WRITE_ERROR, 502);
}
