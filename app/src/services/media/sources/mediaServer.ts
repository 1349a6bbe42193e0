/*
 * Works with the media pool of another desktop over HTTP: it lists, opens, uploads, deletes and
 * confirms files that this computer can't reach on a disk. Listings are remembered per connection
 * in two stores, a longer one for browsing and a very short one for confirming. Whatever changes
 * the pool must forget both afterwards, or later answers would come from before the change. An
 * upload counts only once the pool itself has confirmed the file.
 */
import { addAbortSignal } from 'node:stream';
import { parse } from '../../../parser/parse.ts';
import { codeOf, messageOf, refusal, ServiceError } from '../../../utils/errors.ts';
import { Remembered } from '../../../utils/kept/Remembered.ts';
import { asText, isRecord } from '../../../utils/looseValues.ts';
import { multipart } from '../../../utils/web/multipart.ts';
import type { TricasterConnection } from '../../switchers/TricasterConnectionService.ts';
import { addressOf, SOUND_ALONE } from '../addresses.ts';
import { runMediaTask } from '../deviceTasks.ts';
import { LookProgress } from '../looks/LookProgress.ts';
import { lookThread } from '../looks/lookThread.ts';
import { sanitizeMediaFileName } from '../mediaNames.ts';
import { normalizeMediaPath } from '../mediaPaths.ts';
import { changePool, fetchPoolListing, INVALID_LISTING, streamFromPool } from '../mediaServers/pool.ts';
import { readPool } from '../mediaServers/readPool.ts';
import type { ContentLook, KnownMedia, MediaListing, MediaSource, NewMedia, PlacedMedia } from './MediaSource.ts';

const DELETING_MS = 15_000;
const UPLOAD_SILENCE_MS = 30_000;
/** Before it answers, the other computer copies what it got. */
const COPIED_BYTES_PER_MS = 20_000;
/** To make a transparent clip ready takes as long as the clip, or longer. */
const MAKING_MS = 30 * 60_000;

/**
 * A listing may be two minutes old here. `confirm` uses the younger store below, since it has to
 * notice what has just changed.
 */
const listings = new Remembered<MediaListing>({ ageMs: 2 * 60_000, items: 100 });

/** Who looks for many files in a row has the pool listed once. */
const looks = new Remembered<MediaListing>({ ageMs: 2000, items: 100 });

/** The pool that another desktop shares on the network. */
export const mediaServer: MediaSource = {
  async list(connection, { force } = {}) {
    if (force) forget(connection);
    return listings.get(keyOf(connection), () => listPool(connection));
  },

  async open(connection, mediaPath) {
    // HEAD brings size and date without the content; that is fetched only when somebody reads.
    const { status, headers } = await streamFromPool(connection, mediaPath, { method: 'HEAD' });
    if (status === 404) return null;
    if (status === 403) throw refusal('Media path is outside the shared pool', 403);
    if (status !== 200) throw new ServiceError(`Media Server responded HTTP ${status}`, { statusCode: 502 });
    const size = Number(headers.get('content-length'));
    // ffmpeg gets an address of this computer, behind which `relay` fetches the file from the
    // pool.
    const input = await addressOf(connection, mediaPath, mediaServer.relay!);
    return {
      path: `${connection.url}/${mediaPath}`,
      size,
      changedAt: new Date(headers.get('last-modified') ?? 0),
      input,
      soundInput: `${input}${SOUND_ALONE}`,
      read: (range) => readPool(connection, mediaPath, range),
      version: (look) => versionOf(connection, { path: mediaPath, size }, look),
    };
  },

  // Only a request that has the clip prepared gets the long time limit; others keep the usual one.
  relay: (connection, mediaPath, request) =>
    streamFromPool(connection, mediaPath, { ...request, ...(request.form?.prepare && { timeoutMs: MAKING_MS }) }),

  async place(connection, media) {
    const placed = await upload(connection, media);
    // Must come before confirming: a listing from a second ago wouldn't have the new file yet.
    forget(connection);
    // A cancellation can arrive when the pool already has the whole file. Stopping the transfer no
    // longer helps then, so the file is deleted there before the reason is thrown on.
    if (media.signal?.aborted) {
      await mediaServer.delete(connection, placed.path);
      throw media.signal.reason;
    }
    return mediaServer.confirm(connection, { ...placed, mediaId: media.mediaId });
  },

  async delete(connection, path) {
    const request = { ...json({ path }), method: 'DELETE', timeoutMs: DELETING_MS };
    const unable = 'Remote Media Server did not confirm physical file deletion';
    const { deletedFile } = await changePool(connection, '/media', request, unable);
    // An answer without an error isn't enough. Unless the pool says outright that the file is
    // gone, this fails and the remembered listings stay.
    if (deletedFile !== true) throw new ServiceError(unable, { statusCode: 502 });
    forget(connection);
  },

  async createCollection(connection, folder) {
    const request = { ...json({ folder }), method: 'POST' };
    await changePool(connection, '/folders', request, 'Media Server collection create failed');
    forget(connection);
  },

  async confirm(connection, known) {
    const { clips } = await looks.get(keyOf(connection), () => listPool(connection));
    // Both sides are normalized, because the known path and the listed one can be written
    // differently.
    const listed = clips.find(({ path }) => normalizeMediaPath(path) === normalizeMediaPath(known.path));
    if (!listed) return unlisted(connection, known);
    const { path, name, size = 0, mediaId = '' } = listed;
    // The same path with another id is a different file, perhaps one that took the place of the
    // first. Upper and lower case don't matter in ids.
    if (mediaId.toLowerCase() !== known.mediaId.toLowerCase()) throw unverified(name);
    return { path, name, size, mediaId };
  },
};

const unverified = (name: string) => new Error(`${name || 'Media file'} was not verified in Media Container`);

/** A large pool doesn't list all that it has. */
async function unlisted(connection: TricasterConnection, { path, size, mediaId }: KnownMedia): Promise<PlacedMedia> {
  // Asks for the file directly. The id can't be compared this way, so the size must do, and where
  // that is null or 0 the file's existence alone; the id given back is the caller's own.
  const file = await mediaServer.open(connection, path);
  const name = path.split('/').at(-1)!;
  if (!file || (size && file.size !== size)) throw unverified(name);
  return { path, name, size: file.size, mediaId };
}

/** Somebody may still be copying the file to where it is read. */
const changedMeanwhile = () => refusal('Media source changed during transfer', 409);

const json = (body: object) => ({ headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(body) });

/**
 * An edited connection gets a new key through `updated_at`, so listings from its earlier settings
 * are no longer found.
 */
const keyOf = ({ id, url, updated_at }: TricasterConnection) => `${id}|${updated_at}|${url}`;

/**
 * Goes by the id alone and so covers every address and edit of the connection. The bar ends the
 * id: `1|` doesn't fit a key that begins with `12|`.
 */
function forget({ id }: TricasterConnection): void {
  for (const remembered of [listings, looks]) remembered.forget(`${id}|`);
}

async function listPool(connection: TricasterConnection): Promise<MediaListing> {
  const { id, name } = connection;
  const document = await runMediaTask(connection, () => fetchPoolListing(connection));
  // A document that can't be parsed is the other computer's failure, hence 502.
  return parse('poolListing', document, { id, name }).catch((error) => {
    throw new ServiceError(messageOf(error) || INVALID_LISTING, { statusCode: 502 });
  });
}

/** Another desktop tells nothing of a file but its size: only its content shows whether it has changed. */
async function versionOf(
  connection: TricasterConnection,
  { path, size }: Pick<PlacedMedia, 'path' | 'size'>,
  { signal, progress = new LookProgress() }: ContentLook = {},
): Promise<string> {
  // Without progress from the caller a fresh one is used, and the look starts at the beginning.
  progress.begin(size);
  const cut = () => progress.cut();
  // A signal that is already aborted fires no event any more, so it has to be checked before
  // listening.
  signal?.throwIfAborted();
  signal?.addEventListener('abort', cut, { once: true });
  try {
    return `sha256-${await lookThread.ask('look', { connection, path, size }, progress.id, progress.marks)}`;
  } finally {
    // The signal can outlive this look; without this it would hold on to the progress and cut it
    // later.
    signal?.removeEventListener('abort', cut);
  }
}

async function upload(connection: TricasterConnection, media: NewMedia): Promise<PlacedMedia> {
  const { collection: folder, tags, mediaId, size, signal } = media;
  const name = sanitizeMediaFileName(media.name);
  const fields = { folder, tags: JSON.stringify(tags), mediaId };
  // Each call opens a new stream, so the signal has to be tied to every one of them.
  const read = () => (signal ? addAbortSignal(signal, media.read()) : media.read());
  const form = multipart(fields, { field: 'files', name, size, read });
  // The limit grows with the file, as the answer comes only after the copying: 6 GB adds 300
  // seconds to the 30.
  const request = { ...form, method: 'POST', timeoutMs: UPLOAD_SILENCE_MS + size / COPIED_BYTES_PER_MS };
  // The length is announced before the content is read. If the file grows or shrinks meanwhile,
  // the HTTP client stops with this code, which becomes a 409 instead of a failure of the pool.
  const { items } = await changePool(connection, '/upload', request, 'Media Server upload failed').catch((error) => {
    throw codeOf(error.cause) === 'UND_ERR_REQ_CONTENT_LENGTH_MISMATCH' ? changedMeanwhile() : error;
  });
  // One file is sent, so only the first item counts. Its path is the pool's choice and can't be
  // worked out here, so an answer without one is an error.
  const [item] = Array.isArray(items) ? items : [];
  const path = isRecord(item) ? asText(item.path) : '';
  if (!path) throw new Error('Media Server did not return the uploaded file path');
  return { path, name, size };
}
