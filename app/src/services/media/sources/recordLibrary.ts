/*
 * Adapts the shared record library service to the interface of a media source. Unverified listings
 * are remembered for two minutes; a finished upload or delete drops those of its connection.
 * Opening a file asks for its headers, waits out a temporary refusal, and keeps the file's tag.
 * Reads through the opened file are then held to that tag, so a file replaced in between ends in
 * an error instead of mixed content.
 */
import { PassThrough, type Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { setImmediate, setTimeout } from 'node:timers/promises';
import type { MediaClip } from '../../../../shared/media.ts';
import { RECORD_END, RECORD_START, type RecordBounds } from '../../../../shared/recordLibrary.ts';
import { refusal } from '../../../utils/errors.ts';
import { Remembered } from '../../../utils/kept/Remembered.ts';
import { connectionError } from '../../recordLibrary/failures.ts';
import type { RecordClip } from '../../recordLibrary/listing.ts';
import { RecordMediaLibraryService } from '../../recordLibrary/RecordMediaLibraryService.ts';
import { headerOf, readableFailure } from '../../recordLibrary/requests.ts';
import type { RecordStream } from '../../recordLibrary/streams.ts';
import type { TricasterConnection } from '../../switchers/TricasterConnectionService.ts';
import { addressOf } from '../addresses.ts';
import type { ByteRange } from '../byteRange.ts';
import { listedClip } from '../listedClip.ts';
import { mediaContentType } from '../mediaContentType.ts';
import { inferMediaType } from '../mediaPaths.ts';
import type { MediaListing, MediaSource } from './MediaSource.ts';

/** So many clips are described before other things have their turn. */
const SLICE = 100;
/**
 * Five requests with four pauses between them: a lasting 403 is handed back after at least four
 * seconds.
 */
const ATTEMPTS = 5;
const PAUSE_MS = 1000;

/**
 * Keys begin with the connection's id and a bar, which is what forget passes. The bar keeps
 * connection 1 apart from 12, since "12|" doesn't start with "1|".
 */
const listings = new Remembered<MediaListing>({ ageMs: 2 * 60_000, items: 100 });

/** All record libraries of this computer. */
export const recordLibraries = new RecordMediaLibraryService();

/** A media server of another vendor, which knows its files by titles, tags and collections. */
export const recordLibrary: MediaSource = {
  async list(connection, { force, verifyFiles } = {}) {
    // A verified listing goes past the memory both ways: it neither takes a remembered answer nor
    // leaves one behind.
    if (verifyFiles) return listAll(connection, true);
    const { id, updated_at, url } = connection;
    if (force) forget(connection);
    // With the update time and address in the key, an edited connection doesn't get the listing of
    // its former settings.
    return listings.get(`${id}|${updated_at}|${url}`, () => listAll(connection, false));
  },

  async open(connection, mediaPath) {
    // Headers alone are enough here; the bytes are requested when somebody calls read.
    const answer = await askAbout(connection, mediaPath);
    const { statusCode, recordBounds: bounds } = answer;
    // Null stands for a file that is gone. Other failures throw, so that a library in trouble
    // isn't taken for a missing file.
    if (statusCode === 404 || statusCode === 410) return null;
    if (statusCode === 403) throw refusal('Record source denied access to the media file', 403);
    if (statusCode !== 200) throw connectionError(`Record library responded HTTP ${statusCode}`);
    // The tag is kept without its quotes, "abc" as abc, and readFile puts them back before it
    // compares.
    const [, version = ''] = /^"(.+)"$/.exec(headerOf(answer, 'etag') ?? '') ?? [];
    return {
      path: `${connection.url}/${mediaPath}`,
      size: Number(headerOf(answer, 'content-length')),
      changedAt: new Date(headerOf(answer, 'last-modified') ?? 0),
      bounds,
      input: await addressOf(connection, mediaPath, recordLibrary.relay!),
      // Each call makes a request of its own, so parts can be read in any order or side by side.
      read: (range) => readFile(connection, mediaPath, version, range),
      version: async () => version,
    };
  },

  /** The file as it is: other forms are made here. */
  async relay(connection, mediaPath, { method = 'GET', range, form = {} }) {
    // Null tells the caller that the library can't deliver the form asked for.
    if (Object.keys(form).length > 0) return null;
    const answer = await recordLibraries.stream(connection, mediaPath, { method, range });
    const known = headerOf(answer, 'content-type');
    // What is put into told wins over the library's own header of that name. The bounds go out
    // with HEAD answers alone.
    const told = method === 'HEAD' ? boundsTold(answer.recordBounds) : {};
    // A missing or generic type says nothing about the file, so it is derived from the path
    // instead.
    if (!known || known.startsWith('application/octet-stream')) told['content-type'] = mediaContentType(mediaPath);
    return {
      status: answer.statusCode,
      headers: { get: (name) => told[name] ?? headerOf(answer, name) ?? null },
      body: method === 'HEAD' ? null : answer.body,
    };
  },

  async poster(connection, mediaPath) {
    const { buffer: bytes, format } = await recordLibraries.fetchPoster(connection, mediaPath);
    return { bytes, format };
  },

  peaks: (connection, mediaPath) => recordLibraries.fetchWaveform(connection, mediaPath),

  async place(connection, { collection, ...media }) {
    // An empty collection passes, as a transfer from another source sends it.
    if (collection) throw refusal('Record library uploads do not support folders');
    const placed = await recordLibraries.upload(connection, media, media);
    // Runs after the upload has succeeded; a failed one throws before this and leaves the
    // remembered listing in place.
    forget(connection);
    return placed;
  },

  async delete(connection, mediaPath, { allowReferences } = { allowReferences: false }) {
    await recordLibraries.deleteMedia(connection, mediaPath, allowReferences);
    forget(connection);
    return 'hidden';
  },

  async createCollection(connection, name) {
    if (name.includes('/')) throw refusal('Record collections cannot be nested by path');
    // Nothing is forgotten here, because listings of this source carry no folders.
    return recordLibraries.createCollection(connection, name);
  },

  async confirm(connection, { path, size, mediaId }) {
    const file = await recordLibrary.open(connection, path);
    // A size of 0 or none at all skips the comparison; then it is enough that the file can be
    // opened.
    if (!file || (size && file.size !== size)) throw new Error('Media file was not verified in the record library');
    // The name is what follows the last tilde: "12~clip.mov" gives "clip.mov", and a path without
    // a tilde is its own name.
    return { path, name: path.split('~').at(-1)!, size: file.size, mediaId };
  },
};

const forget = ({ id }: TricasterConnection) => listings.forget(`${id}|`);

/** Headers that tell which part of a file plays; none where that is all of it anyway. */
export const boundsTold = (bounds?: RecordBounds): Record<string, string> => ({
  ...(bounds && { [RECORD_START]: String(bounds.start) }),
  ...(bounds && bounds.end !== null && { [RECORD_END]: String(bounds.end) }),
});

/** For a while after an upload the library lets nobody read the file. */
async function askAbout(connection: TricasterConnection, mediaPath: string, attempt = 1): Promise<RecordStream> {
  const answer = await recordLibraries.stream(connection, mediaPath, { method: 'HEAD', onAir: true });
  // Other statuses return at once. The last 403 is returned too, and open turns it into a refusal.
  if (answer.statusCode !== 403 || attempt === ATTEMPTS) return answer;
  await setTimeout(PAUSE_MS);
  return askAbout(connection, mediaPath, attempt + 1);
}

async function listAll(connection: TricasterConnection, verifyFiles: boolean): Promise<MediaListing> {
  const found = await recordLibraries.list(connection, { verifyFiles });
  const clips: MediaClip[] = [];
  for (const [at, clip] of found.entries()) {
    // The index is the number of clips kept so far, so skipped files leave no gaps in it.
    if (inferMediaType(clip.path) !== 'media') clips.push(clipOf(connection, clip, clips.length));
    // Gives the event loop a turn at entries 0, 100, 200 and so on. Skipped files count as well,
    // so a long run of them can't hold up other work.
    if (at % SLICE === 0) await setImmediate();
  }
  // one that has more than it can list says so in place of a list
  return { clips, hasAllFiles: true, folders: [], hasAllFolders: true, unverifiedPaths: found.unverifiedPaths };
}

/**
 * The size is taken out of the clip and put back when it is known, so a null from the library
 * never reaches the listed clip.
 */
const clipOf = (connection: TricasterConnection, { size, ...clip }: RecordClip, index: number): MediaClip =>
  listedClip(connection, clip.path, index, {
    sourceType: 'record_library',
    source: 'record_library',
    ...clip,
    ...(size !== null && { size }),
  });

/** The content that was there when the file was opened, and no other. */
function readFile(
  connection: TricasterConnection,
  mediaPath: string,
  version: string,
  range?: Partial<ByteRange>,
): Readable {
  // The caller gets this stream before the request is answered. Whatever fails later reaches it as
  // an error of the stream, not as an exception.
  const bytes = new PassThrough();
  // A start of 500 alone gives "bytes=500-", an end of 99 alone gives "bytes=0-99". Without a
  // range the whole file is requested.
  const wanted = range && `bytes=${range.start ?? 0}-${range.end ?? ''}`;
  void recordLibraries
    .stream(connection, mediaPath, { range: wanted })
    .then((answer) => {
      // A range must be answered with 206: a 200 would bring the file from its beginning, and the
      // reader would take those bytes for the part it wanted.
      if (answer.statusCode === (wanted ? 206 : 200) && headerOf(answer, 'etag') === `"${version}"`) {
        // The pipeline slows the library down to the reader's pace, and closes the body when the
        // reader gives up early.
        return pipeline(answer.body, bytes);
      }
      // The body of a refused answer isn't read by anyone, so it is destroyed to let go of its
      // connection.
      answer.body.destroy();
      throw connectionError(`Record library responded HTTP ${answer.statusCode}, or with a changed file`);
    })
    .catch((error) => bytes.destroy(readableFailure(error)));
  return bytes;
}
