/*
 * Serves the files on a TriCaster's shares and the clips of its media players as one media source.
 * Opening tries the pool folder of this computer first and then the shares of the device. New and
 * moved files end up in the pool, and their paths are told below the managed root, whichever way
 * this computer reached them. Moving and deleting require that the path passes mayBeNamed first.
 * Of the listings, those of the players are remembered for two minutes.
 */
import { join, win32 } from 'node:path';
import { refusal, ServiceError } from '../../../utils/errors.ts';
import { inside } from '../../../utils/files/paths.ts';
import { Remembered } from '../../../utils/kept/Remembered.ts';
import type { TricasterConnection } from '../../switchers/TricasterConnectionService.ts';
import { fetchTricaster } from '../../switchers/transport.ts';
import { sanitizeMediaFileName } from '../mediaNames.ts';
import { basename } from '../mediaPaths.ts';
import { fetchDdrPlaylistClips } from '../tricaster/dictionaries.ts';
import { listFiles, withDurations } from '../tricaster/listFiles.ts';
import { SCANNED, SHARES } from '../tricaster/mediaShares.ts';
import { OUTSIDE, POOL, placeOf, poolOf } from '../tricaster/shareFiles.ts';
import { mayBeNamed } from '../tricaster/toldFiles.ts';
import { confirmedSize, deleteMedia, makeCollection, moveFile, openFile, placeFile } from './folderFiles.ts';
import { nameBelow } from './folderListing.ts';
import type { MediaFile, MediaListing, MediaSource, PlacedMedia } from './MediaSource.ts';
import type { SourceFolder } from './SourceFolder.ts';

/**
 * Both ways lead through this root: openHere accepts paths below it, and placedIn builds the paths
 * that callers get.
 */
const MANAGED_MEDIA_POOL_ROOT = `D:\\Media\\${POOL}`;
const MISSING = 'Media file no longer exists in the Media Library';
const UNREACHABLE = 'Could not access the TriCaster media share to delete this file';
const ICON = { timeoutMs: 8000, maxBytes: 2 * 1024 * 1024 };

const playlists = new Remembered<MediaListing>({ ageMs: 2 * 60_000, items: 100 });

/** The files on the shares of a TriCaster, and the playlists of its media players. */
export const tricaster: MediaSource = {
  async list(connection, { source, force, includeDurations } = {}) {
    // Force matters for playlists alone, since file listings aren't kept here.
    if (source === 'ddr_playlist') return listPlaylists(connection, force);
    const { clips, hasAllFiles } = await listFiles(connection);
    return listingOf(includeDurations ? await withDurations(connection, clips) : clips, hasAllFiles);
  },

  async open(connection, mediaPath) {
    // Null covers a path outside the local pool as well as a failure to open it; both go on to the
    // shares.
    const here = await openHere(connection, mediaPath);
    if (here) return here;
    // what somebody here has chosen goes on air without a word from the device
    if (connection.chosen_elsewhere && !(await mayBeNamed(connection, mediaPath, SHARES))) return null;
    const place = await placeOf(connection, mediaPath);
    return place && openFile(place.share, place.path, OUTSIDE);
  },

  async picture(connection, mediaPath, { width, quality }) {
    // The parameters are encoded here, so backslashes, spaces and ampersands in a path stay part
    // of the file name.
    const query = new URLSearchParams({ filename: mediaPath, res: String(width), q: String(quality) });
    const { ok, status, truncated, buffer, contentType } = await fetchTricaster(connection, `/v1/icon?${query}`, ICON);
    // A success status isn't enough: an empty, cut off or non-image answer counts as a failure
    // too.
    if (ok && !truncated && buffer.length > 0 && /^image\//i.test(contentType)) return { bytes: buffer, contentType };
    // An unusable answer with a success status becomes 502; otherwise the device's own status,
    // such as 404, is passed on.
    throw new ServiceError('TriCaster thumbnail unavailable', { statusCode: ok ? 502 : status });
  },

  async place(connection, media) {
    const pool = await poolOf(connection);
    return placedIn(pool, await placeFile(pool, media), media.size);
  },

  async alike(connection, { name, collection, size }) {
    const pool = await poolOf(connection);
    // The name is sanitized before the lookup, so the path uses the cleaned name and not the one
    // the caller sent.
    const path = join(pool.root, collection, sanitizeMediaFileName(name));
    const file = await openFile(pool, path, OUTSIDE);
    // Name and size decide, the content isn't compared. A missing file has no size and so gives
    // null.
    return file?.size === size ? placedIn(pool, path, size) : null;
  },

  async move(connection, mediaPath, collection) {
    // A path that may not be named and a file that can't be found end in the same 404. A check
    // that fails outright throws its own error.
    const file = (await mayBeNamed(connection, mediaPath, SCANNED)) && (await tricaster.open(connection, mediaPath));
    if (!file) throw refusal(MISSING, 404);
    const pool = await poolOf(connection);
    const path = await moveFile(pool, file.path, collection);
    return path === null ? null : placedIn(pool, path, file.size);
  },

  async delete(connection, mediaPath) {
    // A check that fails counts as a no, so nothing is deleted while the device can't be asked.
    const isListed = await mayBeNamed(connection, mediaPath, SCANNED).catch(() => false);
    const place = isListed && (await placeOf(connection, mediaPath).catch(() => null));
    if (!place) throw refusal(UNREACHABLE, 502);
    // Deletes by the share and path that placeOf found, not by the path as the caller wrote it.
    await deleteMedia(place.share, place.path, UNREACHABLE);
  },

  async createCollection(connection, collection) {
    await makeCollection(await poolOf(connection), collection);
  },

  async confirm(connection, { path, size }) {
    const file = await tricaster.open(connection, path);
    // The file may be null here; confirmedSize is handed that case together with the expected
    // size.
    return { path, name: basename(path), size: confirmedSize(path, file, size) };
  },
};

const listingOf = (clips: MediaListing['clips'], hasAllFiles = true): MediaListing => ({
  clips,
  hasAllFiles,
  folders: [],
  hasAllFolders: true,
  unverifiedPaths: [],
});

function listPlaylists(connection: TricasterConnection, force = false): Promise<MediaListing> {
  const { id, url, updated_at } = connection;
  // Drops the connection's listings under any address or update time, as the key goes on after the
  // bar.
  if (force) playlists.forget(`${id}|`);
  return playlists.get(`${id}|${updated_at}|${url}`, async () => listingOf(await fetchDdrPlaylistClips(connection)));
}

/** On the TriCaster itself the pool is a folder of this computer. */
async function openHere({ id }: TricasterConnection, mediaPath: string): Promise<MediaFile | null> {
  // Other systems and relative paths are left to the shares.
  if (process.platform !== 'win32' || !win32.isAbsolute(mediaPath)) return null;
  const path = inside(MANAGED_MEDIA_POOL_ROOT, mediaPath);
  const pool = { connectionId: id, root: MANAGED_MEDIA_POOL_ROOT };
  // Errors turn into null, so that a local failure doesn't keep open from trying the shares.
  return path === null ? null : openFile(pool, path, OUTSIDE).catch(() => null);
}

function placedIn({ root }: SourceFolder, local: string, size: number): PlacedMedia {
  // The part below the source's own root is hung under the managed one: "News/a.mov" ends up as
  // "\News\a.mov" behind it.
  const path = `${MANAGED_MEDIA_POOL_ROOT}\\${nameBelow(root, local).replaceAll('/', '\\')}`;
  return { path, name: basename(path), size };
}
