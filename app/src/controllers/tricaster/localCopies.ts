import { createReadStream } from 'node:fs';
import type { Request, Response } from 'express';
import { mediaContentType } from '../../services/media/mediaContentType.ts';
import type { MediaFile } from '../../services/media/sources/MediaSource.ts';
import { boundsTold } from '../../services/media/sources/recordLibrary.ts';
import type { CachedMediaHandle } from '../../services/mediaCache/CopyStore.ts';
import type { RecordMediaCache } from '../../services/mediaCache/RecordMediaCache.ts';
import { sourceTypeOf } from '../../services/switchers/sourceTypes.ts';
import type { TricasterConnection } from '../../services/switchers/TricasterConnectionService.ts';
import { messageOf } from '../../utils/errors.ts';
import { asText } from '../../utils/looseValues.ts';
import { isTruthy } from './isTruthy.ts';
import { sendBytes } from './sendFile.ts';

const CHUNK_BYTES = 1024 * 1024;

/** While an output or the engine reads a clip, downloads wait. */
export function markPlayout(copies: RecordMediaCache, request: Request, response: Response): void {
  const { ndi, audio } = request.query;
  if (request.method !== 'GET' || response.destroyed || ![ndi, audio].some(isTruthy)) return;
  response.once('close', copies.beginPlayout());
}

/** The copy that plays in place of the source: of most only in VPN mode, when the source may be out of reach. */
export async function copyFor(
  copies: RecordMediaCache,
  request: Request,
  connection: TricasterConnection,
  mediaPath: string,
): Promise<CachedMediaHandle | null> {
  if (asText(request.query.sourceOnly) === '1') return null;
  try {
    if (sourceTypeOf(connection) === 'record_library') return await copies.acquire(connection, mediaPath);
    return (await copies.settings()).vpnMode ? await copies.acquireLocal(connection, mediaPath) : null;
  } catch (error) {
    console.warn('[RecordMediaCache] Local cache unavailable; using the source:', messageOf(error));
    return null;
  }
}

/** The copy as a file of its source. Its name holds its version, so it never changes. */
export const fileOf = ({ path, size }: CachedMediaHandle): MediaFile => ({
  path,
  size,
  changedAt: new Date(0),
  input: path,
  read: (range) => createReadStream(path, { ...range, highWaterMark: CHUNK_BYTES }),
  version: async () => path,
});

/** The browser needs no second copy on the same disk. */
export function sendCopy(request: Request, response: Response, file: MediaFile, mediaPath: string): void {
  response.set('Cache-Control', 'private, no-store');
  sendBytes(request, response, { path: mediaPath, size: file.size }, (range) => file.read(range));
}

export function tellCopy(response: Response, { size, bounds }: CachedMediaHandle, mediaPath: string): void {
  response.set({ 'Content-Length': String(size), 'Content-Type': mediaContentType(mediaPath) });
  response.set(boundsTold(bounds)).end();
}
