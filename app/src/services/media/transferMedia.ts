/*
 * Copies a file from one source to another by way of a temporary folder. The download yields a
 * size and a SHA-256, and both serve as the measure from then on: for a file the destination
 * already has under the same media id, and for the new copy once it is read back. The library item
 * is written after the copy has passed that check. The temporary folder is removed whether the
 * transfer succeeds or fails.
 */
import { createReadStream } from 'node:fs';
import { open, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { addAbortSignal } from 'node:stream';
import type { MediaLibraryItem } from '../../../shared/mediaLibrary.ts';
import { messageOf, refusal, ServiceError, toldOf } from '../../utils/errors.ts';
import { foldersLeft, openProcessFolder } from '../../utils/files/processFolder.ts';
import { buildTricasterNetworkDiagnostic } from '../switchers/networkDiagnostics.ts';
import type { TricasterConnection, TricasterConnectionService } from '../switchers/TricasterConnectionService.ts';
import { openMediaCacheSource } from './cacheSource.ts';
import { type Content, contentOf } from './contentOf.ts';
import { resolveMediaUploadFileName } from './mediaNames.ts';
import { mediaSourceOf } from './sources/index.ts';
import type { PlacedMedia } from './sources/MediaSource.ts';

export interface Transfer {
  source: TricasterConnection;
  destination: TricasterConnection;
  /** As the source lists it. */
  path: string;
  /**
   * Has to be in lower case: sameAtDestination lowers the id of the listed item but not this one.
   */
  mediaId: string;
  name: string;
  signal: AbortSignal;
}

interface Staged extends Content {
  path: string;
}

/**
 * Folders are opened and later found again by this name, so both sides must use the same one.
 */
const STAGING = 'torva-record-transfer';

/**
 * With force a folder that is already gone is no error.
 */
const remove = (folder: string) => rm(folder, { recursive: true, force: true });

export async function removeLeftTransfers(): Promise<void> {
  await Promise.allSettled((await foldersLeft(STAGING)).map(remove)); // some may be another user's
}

/** Copies a file from one source to another. Only what was read back there, and is the same, counts as a copy. */
export async function transferMedia(
  service: TricasterConnectionService,
  transfer: Transfer,
): Promise<{ confirmation: MediaLibraryItem; alreadyAvailable: boolean }> {
  // Stands before the try, since there is nothing to remove when the folder can't be opened.
  const folder = openProcessFolder(STAGING);
  try {
    const staged = await download(transfer, join(folder, 'media'));
    const known = await sameAtDestination(service, transfer, staged);
    // The existing item is returned as it is, without an upload or a new entry.
    if (known) return { confirmation: known, alreadyAvailable: true };
    // Path, name and size are those the destination reports, which may differ from the source's.
    const { path, name, size } = await placeVerified(transfer, staged);
    const { destination, mediaId } = transfer;
    const about = { mediaId, name, size, source: 'uploaded' };
    const confirmation = service.upsertMediaLibraryItem(destination.user_id, null, destination.id, path, about);
    return { confirmation, alreadyAvailable: false };
  } finally {
    // A failure is caught here because an error thrown in finally would replace the result, or the
    // error that ended the transfer.
    await remove(folder).catch((error) => {
      console.warn('[TricasterConnectionController] Temporary Record transfer cleanup failed:', messageOf(error));
    });
  }
}

async function download({ source, path: mediaPath, signal }: Transfer, path: string): Promise<Staged> {
  const response = await openMediaCacheSource(source, mediaPath);
  const declared = Number(response.headers['content-length']);
  // The wx flag fails if the file already exists instead of overwriting it, and the mode lets the
  // owner alone read and write it.
  const file = await open(path, 'wx', 0o600);
  try {
    let received = 0;
    // An abort destroys the response, which ends the reading with an error.
    const content = await contentOf(addAbortSignal(signal, response), async (piece) => {
      received += piece.length;
      // Checked before the piece is written. With 1000 bytes declared, a piece that brings the
      // count to 1001 ends the transfer, and a stream that ends at 999 fails below.
      if (received > declared) throw refusal('Media source exceeded its declared size', 502);
      await file.appendFile(piece);
    });
    if (content.size < declared) throw refusal('Media download was incomplete', 502);
    // Has to come after the last byte, so that a change during the download is noticed.
    if (await hasChanged(source, mediaPath, response, content)) {
      throw refusal('Media source changed during transfer', 409);
    }
    // The check for changes isn't given the signal, so an abort during it is noticed here.
    signal.throwIfAborted();
    return { path, ...content };
  } finally {
    // On an early exit the response may still be sending. The file is closed next, before
    // transferMedia removes the folder around it.
    response.destroy();
    await file.close();
  }
}

/** What was read twice with the same result hasn't; other sources tell by their tag. */
async function hasChanged(
  source: TricasterConnection,
  mediaPath: string,
  { torvaChecksum, headers }: Awaited<ReturnType<typeof openMediaCacheSource>>,
  { sha256 }: Content,
): Promise<boolean> {
  // With a checksum from the source, the hash of the received bytes settles it without another
  // request.
  if (torvaChecksum) return torvaChecksum !== sha256;
  const now = await openMediaCacheSource(source, mediaPath, { method: 'HEAD' });
  return now.headers.etag !== headers.etag;
}

/** What the destination has under the same id counts when its content is the same. */
async function sameAtDestination(
  service: TricasterConnectionService,
  { destination, mediaId, signal }: Transfer,
  staged: Staged,
): Promise<MediaLibraryItem | undefined> {
  const known = await service.listMediaLibraryItems(destination.user_id);
  for (const item of known) {
    // Items of the user's other connections are passed over, even with the same media id.
    if (item.connectionId !== destination.id || item.mediaId.toLowerCase() !== mediaId) continue;
    // A copy that can't be read counts as a different one: the search goes on, and in the end the
    // file is uploaded.
    const isSame = await holds(destination, item.path, staged, signal).catch((error) => {
      console.warn('[Dependencies] Existing Record transfer could not be verified:', messageOf(error));
      return false;
    });
    // An abort makes holds fail as well, and the catch above would pass it off as a mere
    // difference. This ends the transfer instead.
    signal.throwIfAborted();
    if (isSame) return item;
  }
  return undefined;
}

async function holds(
  connection: TricasterConnection,
  mediaPath: string,
  { size, sha256 }: Content,
  signal: AbortSignal,
): Promise<boolean> {
  const file = await mediaSourceOf(connection).open(connection, mediaPath);
  // The size is compared first, which settles a missing file and saves reading one of another
  // length. The hash then needs the whole file.
  return file?.size === size && (await contentOf(addAbortSignal(signal, file.read()))).sha256 === sha256;
}

async function placeVerified(transfer: Transfer, staged: Staged): Promise<PlacedMedia> {
  const { destination, path, name, mediaId, signal } = transfer;
  // Turns true once the destination asks for the bytes. Until then none of them can have arrived.
  let hasBegun = false;
  try {
    const placed = await mediaSourceOf(destination).place(destination, {
      name: resolveMediaUploadFileName({ name, path }, path),
      collection: '',
      size: staged.size,
      read: () => {
        // Each call starts a new stream at the first byte, so the destination may read the file
        // again.
        hasBegun = true;
        return createReadStream(staged.path);
      },
      mediaId,
      tags: [],
      signal,
    });
    // The copy is read back from the destination; that the upload went through isn't proof enough.
    if (await holds(destination, placed.path, staged, signal)) return placed;
    // Thrown inside the try on purpose of the message below: the catch adds that the copy may
    // remain.
    throw refusal('Destination file content verification failed', 502);
  } catch (error) {
    // Nothing was handed over yet, so the error goes on without the warning about leftovers.
    if (!hasBegun) throw error;
    const isBrokenOff = buildTricasterNetworkDiagnostic(error) !== null;
    const why = isBrokenOff ? `The connection to ${destination.name} broke off` : toldOf(error);
    const told = `${why}; the copied file or asset may remain at the destination`;
    // A ServiceError keeps its own status, such as 409; anything else becomes 502.
    const statusCode = (error instanceof ServiceError && error.statusCode) || 502;
    throw new ServiceError(told, { statusCode, cause: error });
  }
}
