/*
 * Downloads a medium into a part file and turns it into a finished copy, in steps whose order
 * matters: fetch or resume, check the bytes on disk, ask the source once more which version it
 * has, then rename. The task carries the part file and its count of received bytes between runs,
 * so a broken download goes on where it stopped. Source errors become refusals with a status, and
 * the store makes room and keeps the metadata.
 */
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createWriteStream } from 'node:fs';
import { lstat, open, rename } from 'node:fs/promises';
import { join } from 'node:path';
import { finished } from 'node:stream/promises';
import { DISK_FULL, isFullDisk, refusal } from '../../utils/errors.ts';
import { statIfThere } from '../../utils/files/onDisk.ts';
import type { CacheSourceOptions, CacheSourceResponse } from '../media/cacheSource.ts';
import { lookThread } from '../media/looks/lookThread.ts';
import { piecesOf } from '../media/piecesOf.ts';
import type { TricasterConnection } from '../switchers/TricasterConnectionService.ts';
import type { CopyStore } from './CopyStore.ts';
import { limitIn } from './clearing.ts';
import type { DownloadTask, PartialCopy } from './DownloadTask.ts';
import { removeFile } from './folder.ts';
import { type CopyInfo, filename, validator } from './versions.ts';

export type OpenSource = (
  connection: TricasterConnection,
  mediaPath: string,
  options: CacheSourceOptions,
) => Promise<CacheSourceResponse>;

const BUFFERED_BYTES = 1024 * 1024;
const CHANGED = 'Remote media changed while it was downloading';

/**
 * Fetches a medium, from the part that is here on. Only what is whole and still current becomes a copy; while somebody
 * reads the one that it replaces, it waits.
 */
export async function transfer(
  store: CopyStore,
  openSource: OpenSource,
  task: DownloadTask,
  { signal, onWait }: { signal: AbortSignal; onWait: () => void },
): Promise<void> {
  const { connection, mediaPath } = task.wish;
  const mostBytes = await limitIn(store);
  const ask = (options: CacheSourceOptions) =>
    openSource(connection, mediaPath, { ...options, signal, progress: task.look, mostBytes });

  // A part that already holds all its bytes skips the request, since a range that starts at the
  // file's size has nothing to deliver. It still passes the checks below.
  if (!task.partial || !isHere(task.partial)) {
    // With 400 bytes here this asks for "bytes=400-"; without a part the range stays undefined and
    // the whole file is asked for.
    const answer = await ask({ range: task.partial && `bytes=${task.partial.received}-` });
    try {
      signal.throwIfAborted();
      if (task.partial) checkRest(answer, task.partial);
      else task.partial = await beginPartial(store, task, answer);
      // Without a part now, this version turned out to be here already; the finally block still
      // drops the unread answer.
      if (!task.partial) return;
      await receive(answer, task.partial, signal);
    } finally {
      answer.destroy();
    }
  }
  await checkWhole(task.partial);
  const { info } = task.partial.metadata;
  // The source may have changed after its last byte was sent, so ETag and size are compared again
  // just before the copy is put in place.
  const now = await ask({ method: 'HEAD' });
  now.destroy();
  if (!isSame(validator(now), info)) throw refusal(CHANGED, 502);
  const target = join(store.root, filename(connection, mediaPath, info));
  const replace = () => {
    task.committing = true;
    return commit(store, task, task.partial!, target, now.recordBounds);
  };
  await store.whenReturned(target, { signal, replace, onWait });
}

const isHere = ({ received, metadata }: PartialCopy) => received === metadata.info.size;
const isSame = (one: CopyInfo, other: CopyInfo) => one.etag === other.etag && one.size === other.size;

function checkRest({ statusCode, headers, torvaChecksum }: CacheSourceResponse, partial: PartialCopy): void {
  const { received: first, checksum } = partial;
  const { etag, size } = partial.metadata.info;
  // For 1000 bytes with 400 received, the source must answer 206 with "bytes 400-999/1000" and a
  // length of 600. Anything else, such as a 200 with the whole file, would be appended at the
  // wrong place.
  const isRest =
    statusCode === 206 &&
    headers.etag === etag &&
    headers['content-range'] === `bytes ${first}-${size - 1}/${size}` &&
    headers['content-length'] === String(size - first);
  if (!isRest) throw refusal('Remote media changed or does not support safe download resume', 502);
  if (checksum && checksum !== torvaChecksum) {
    throw refusal('Remote media changed while the download was paused', 502);
  }
}

/** Nothing when this very version is here already. */
async function beginPartial(
  store: CopyStore,
  { wish, reload }: DownloadTask,
  answer: CacheSourceResponse,
): Promise<PartialCopy | undefined> {
  // Throws unless the source answered 200 with a strong ETag and a size above zero, so a new part
  // always has bytes to wait for.
  const info = validator(answer);
  const metadata = { info, bounds: answer.recordBounds ?? { start: 0, end: null } };
  const target = join(store.root, filename(wish.connection, wish.mediaPath, info));
  return store.withMaintenance(async () => {
    // A reload counts as if nothing were here: the old copy stays in place until commit renames
    // the new one over it.
    const existing = reload ? null : await statIfThere(target, lstat);
    if (existing?.isFile() && existing.size === info.size) {
      await store.writeMetadata(wish, metadata);
      return undefined;
    }
    if (existing && store.isLent(target)) throw refusal('Invalid cached media is currently in use', 409);
    if (!reload) await removeFile(target);
    await store.evict({ required: info.size });
    const file = join(store.root, `.part-${process.pid}-${randomBytes(16).toString('hex')}`);
    // The flag "wx" fails if the name is taken, and the mode lets only the owner read and write.
    // The empty file is there for receive to append to.
    await (await open(file, 'wx', 0o600)).close();
    return { file, received: 0, metadata, checksum: answer.torvaChecksum };
  });
}

/** Whatever ends it, all that counts as received is in the file. */
async function receive(answer: CacheSourceResponse, partial: PartialCopy, signal: AbortSignal): Promise<void> {
  const { size } = partial.metadata.info;
  const part = createWriteStream(partial.file, { flags: 'a', highWaterMark: BUFFERED_BYTES });
  const written = finished(part);
  written.catch(() => {}); // it is told below
  try {
    for await (const piece of piecesOf(answer, signal)) {
      // Checked before counting, so the received bytes never exceed the size that the version
      // declares.
      if (partial.received + piece.length > size) throw refusal('Remote media exceeded its declared size', 502);
      partial.received += piece.length;
      // after an error nothing drains any more
      if (!part.write(piece)) await Promise.race([once(part, 'drain'), written]);
    }
  } finally {
    // Ending the stream flushes what it still buffers, so the count stays true after an abort too.
    // An error in writing replaces the one that ended the loop, and a full disk becomes a 507.
    part.end();
    await written.catch((error) => {
      throw isFullDisk(error) ? refusal(DISK_FULL, 507) : error;
    });
  }
}

async function checkWhole({ file, metadata, checksum }: PartialCopy): Promise<void> {
  const part = await open(file, 'r+');
  try {
    await part.datasync(); // it must be whole also after the power failed
    const { size } = await part.stat();
    if (size !== metadata.info.size) throw refusal('Remote media download was incomplete', 502);
  } finally {
    await part.close();
  }
  if (checksum && checksum !== (await lookThread.ask('digest', file))) throw refusal(CHANGED, 502);
}

async function commit(
  store: CopyStore,
  task: DownloadTask,
  { file, metadata }: PartialCopy,
  target: string,
  bounds = metadata.bounds,
): Promise<void> {
  await store.evict({ required: metadata.info.size, protectedFile: target, currentPartial: file });
  await rename(file, target);
  // The part's name is gone after the rename. Clearing it at once keeps a failure in the next
  // lines from leaving the task with a part that no longer exists.
  task.partial = undefined;
  // Bounds from the last HEAD answer win; those of the first answer stay when it gave none.
  await store.writeMetadata(task.wish, { ...metadata, bounds });
  if (task.reload) await store.removeOthers(task.wish, target);
}
