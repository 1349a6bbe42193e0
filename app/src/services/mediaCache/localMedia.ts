import { createReadStream } from 'node:fs';
import { messageOf } from '../../utils/errors.ts';
import { openMedia } from '../media/recentFiles.ts';
import type { MediaFile } from '../media/sources/MediaSource.ts';
import { sourceTypeOf } from '../switchers/sourceTypes.ts';
import type { TricasterConnection } from '../switchers/TricasterConnectionService.ts';
import type { CachedMediaHandle } from './CopyStore.ts';
import type { RecordMediaCache } from './RecordMediaCache.ts';

const CHUNK_BYTES = 1024 * 1024;

/** The copy that serves in place of the source: of most only in VPN mode, when the source may be out of reach. */
export async function copyFor(
  copies: RecordMediaCache,
  connection: TricasterConnection,
  mediaPath: string,
): Promise<CachedMediaHandle | null> {
  try {
    if (sourceTypeOf(connection) === 'record_library') return await copies.acquire(connection, mediaPath);
    return (await copies.settings()).vpnMode ? await copies.acquireLocal(connection, mediaPath) : null;
  } catch (error) {
    console.warn('[RecordMediaCache] Local cache unavailable; using the source:', messageOf(error));
    return null;
  }
}

/** The copy as a file of its source. Its name holds its version, so it never changes. */
export const fileOf = (connection: TricasterConnection, { path, size, bounds }: CachedMediaHandle): MediaFile => ({
  path,
  size,
  changedAt: new Date(0),
  input: path,
  read: (range) => createReadStream(path, { ...range, highWaterMark: CHUNK_BYTES }),
  version: async () => path,
  ...(sourceTypeOf(connection) === 'record_library' && { bounds }),
});

/** Looks into a file, or into its copy, which nobody removes meanwhile; null when it is neither here nor there. */
export async function lookInto<Result>(
  copies: RecordMediaCache,
  connection: TricasterConnection,
  mediaPath: string,
  look: (file: MediaFile | null) => Promise<Result>,
): Promise<Result> {
  const copy = await copyFor(copies, connection, mediaPath);
  try {
    return await look(copy ? fileOf(connection, copy) : await openMedia(connection, mediaPath));
  } finally {
    copy?.release();
  }
}
