/*
 * Uploads a file in two halves: first its bytes in three HTTP requests, then the records that make
 * it an asset. The requests share one running hash, which the middle one feeds and the last one
 * sends for comparison, so they must run one after another. Each request has its own timers and
 * also ends when the caller's signal aborts.
 */
import { createHash, type Hash, randomBytes, randomUUID } from 'node:crypto';
import { Readable } from 'node:stream';
import { refusal } from '../../utils/errors.ts';
import { mediaContentType } from '../media/mediaContentType.ts';
import { readMediaSource } from './assets.ts';
import { mayRemain, unique } from './editing.ts';
import { connectionError } from './failures.ts';
import { mediaPathOf } from './mediaPaths.ts';
import { CONNECT_TIMEOUT_MS } from './requests.ts';
import type { RecordSessionHandle } from './SessionPool.ts';

/**
 * Longest pause between two pieces, and also the longest wait for the answer after the last one.
 */
const SILENCE_MS = 30_000;
const UPLOAD_TAG = 'nxt-upload';

export interface NewFile {
  /** With its extension. */
  name: string;
  size: number;
  read(): Readable;
}

export interface UploadWish {
  tags?: string[];
  signal?: AbortSignal | undefined;
}

interface Step {
  method: 'POST' | 'PATCH';
  headers: Record<string, string>;
  /** What is sent; nothing for steps that only tell. */
  content?: () => Readable;
  /**
   * Shared by all steps of one upload; only a step with content adds to it.
   */
  hash: Hash;
}

/** Refuses what no library could take. */
export function checkUpload(file: NewFile, { signal }: UploadWish = {}): void {
  extensionOf(file.name);
  // Written as a negation so that NaN is refused together with zero and negative sizes.
  if (!(file.size > 0)) throw refusal('The temporary upload file is unavailable or incomplete');
  signal?.throwIfAborted();
}

/** Brings a file into the library as a new asset. */
export async function uploadFile(
  session: RecordSessionHandle,
  file: NewFile,
  { tags = [], signal }: UploadWish = {},
): Promise<{ path: string; name: string; size: number }> {
  signal?.throwIfAborted();
  const extension = extensionOf(file.name);
  // 'New.MP4' gives the title 'New', while the file's identifier ends in '.mp4'.
  const name = file.name.slice(0, -extension.length);
  // Sixteen random hex digits before the extension satisfy isFileId, whose first three characters
  // must be letters or digits.
  const fileId = `${randomBytes(8).toString('hex')}${extension.toLowerCase()}`;
  const asset = randomBytes(12).toString('hex');
  return mayRemain('upload', async () => {
    // Content comes before any record, so a failure here leaves no asset that points to half a
    // file.
    await sendContent(session, fileId, file, signal);
    const write = (field: string, value: object) => session.write(`${asset}:${field}`, { ...value }, signal);
    await write('general.title', { value: name.normalize('NFC') });
    await write('general.tags', { value: unique([UPLOAD_TAG, ...tags]) });
    await write('general.created', { user: session.userId });
    // Links the asset to its file, after title, tags and creator are in place.
    await write('media.source', { input: { type: 'file', file: fileId } });
    const path = mediaPathOf(asset, fileId);
    // Reads the source back before the path is handed out, so an asset that can't be read fails
    // the upload.
    await readMediaSource(session, path);
    return { path, name, size: file.size };
  });
}

function extensionOf(name: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is refused
  const isName = name !== '' && !name.startsWith('.') && !/[\\/\x00-\x1f]/.test(name);
  // The last extension counts, with 1 to 16 letters or digits: 'a.tar.gz' gives '.gz'.
  const [extension] = /\.[a-z\d]{1,16}$/i.exec(name) ?? [];
  if (isName && extension) return extension;
  throw refusal('The upload needs a valid file name and extension');
}

/** Announces the file, sends it, and has the library compare what arrived. */
async function sendContent(
  session: RecordSessionHandle,
  fileId: string,
  { name, size, read }: NewFile,
  signal: AbortSignal | undefined,
): Promise<void> {
  const hash = createHash('md5');
  const length = String(size);
  const about = { name, type: mediaContentType(name), size: length, modified: new Date().toUTCString() };
  // Values are encoded in base64, so that a comma or a space in a file name can't break the
  // header.
  const metadata = Object.entries(about).map(([key, value]) => `${key} ${Buffer.from(value).toString('base64')}`);
  const send = (step: Omit<Step, 'hash'>) => uploadRequest(session, fileId, { ...step, hash }, signal);
  await send({
    method: 'POST',
    headers: { 'nxt-seekable': '1', 'upload-length': length, 'upload-metadata': metadata.join(','), ...EMPTY },
  });
  // Must have ended before the next step, since the hash is complete only when the last piece has
  // passed.
  await send({ method: 'PATCH', headers: { 'upload-offset': '0', 'content-length': length }, content: read });
  // Sends no content: for 40,000,000 bytes the offset is already 40000000. A digest can be taken
  // only once, and the hash can't be updated after it.
  await send({
    method: 'PATCH',
    headers: {
      'upload-offset': length,
      'upload-length': length,
      'upload-checksum': `md5 ${hash.digest('base64')}`,
      ...EMPTY,
    },
  });
}

const EMPTY = { 'content-length': '0' };

/** One step of an upload. It ends when nothing moves any more, on the way there or back. */
async function uploadRequest(
  { settings, agent, token }: RecordSessionHandle,
  fileId: string,
  { method, headers, content, hash }: Step,
  signal: AbortSignal | undefined,
): Promise<void> {
  const ending = new AbortController();
  const late = (told: string) => () => ending.abort(connectionError(told));
  // Holds until the body is first asked for; then heard() replaces it with the longer limit. The
  // client's own wait for headers is turned off below, so these timers are what bounds a silent
  // library.
  let timer = setTimeout(late('Record library upload connection timed out'), CONNECT_TIMEOUT_MS);
  const heard = () => {
    clearTimeout(timer);
    timer = setTimeout(late('Record library upload timed out'), SILENCE_MS);
  };
  const cancel = () => ending.abort(signal?.reason);
  signal?.addEventListener('abort', cancel);
  async function* body() {
    // The body is drawn when the client begins to send, which shows that the connection stands.
    heard();
    for await (const piece of content?.() ?? []) {
      hash.update(piece);
      yield piece;
      // Runs when the next piece is asked for, so a library that stops taking data counts as
      // silent too.
      heard();
    }
  }
  try {
    // An abort that came earlier fires no event for the new listener, so it is checked here.
    signal?.throwIfAborted();
    const dispatcher = await agent.dispatcher;
    const response = await dispatcher.request({
      origin: settings.url.origin,
      path: `/file/${fileId}`,
      method,
      headers: {
        Cookie: `token=${encodeURIComponent(token)}`,
        'request-id': randomUUID(),
        'nxt-resumable': '1.0.0',
        'content-type': 'application/offset+octet-stream',
        ...headers,
      },
      body: Readable.from(body(), { objectMode: false }),
      headersTimeout: 0,
      signal: ending.signal,
    });
    // Drains the answer whatever its status is, so that the connection is free for the next step.
    await response.body.dump();
    const { statusCode } = response;
    if (statusCode < 200 || statusCode > 299) {
      throw connectionError(`Record library upload failed (HTTP ${statusCode})`);
    }
  } finally {
    // A leftover timer would keep running after the step, and each of the three steps would leave
    // a listener on the caller's signal.
    clearTimeout(timer);
    signal?.removeEventListener('abort', cancel);
  }
}
