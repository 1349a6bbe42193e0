import type { Readable } from 'node:stream';
import type { Request, Response } from 'express';
import { type ByteRange, parseByteRange } from '../../services/media/byteRange.ts';
import { mediaContentType } from '../../services/media/mediaContentType.ts';
import type { MediaFile } from '../../services/media/sources/MediaSource.ts';
import { messageOf } from '../../utils/errors.ts';

/** A media file, or the part of it that is asked for. The browser keeps it until it changes. */
export function sendFile(
  request: Request,
  response: Response,
  { path, size, changedAt }: Pick<MediaFile, 'path' | 'size' | 'changedAt'>,
  read: (range: ByteRange) => Readable,
): void {
  const etag = `W/"${size.toString(16)}-${Math.trunc(changedAt.getTime()).toString(16)}"`;
  response.set({ 'Cache-Control': 'private, no-cache', ETag: etag, 'Last-Modified': changedAt.toUTCString() });
  if (!request.headers.range && request.headers['if-none-match'] === etag) response.status(304).end();
  else sendBytes(request, response, { path, size }, read);
}

/** What a request wants of so many bytes. The path tells what they are. */
export function sendBytes(
  request: Request,
  response: Response,
  { path, size }: Pick<MediaFile, 'path' | 'size'>,
  read: (range: ByteRange) => Readable,
): void {
  const range = parseByteRange(request.headers.range, size);
  if (range === null) {
    response.status(416).set('Content-Range', `bytes */${size}`).end();
    return;
  }
  const { start, end } = range ?? { start: 0, end: size - 1 };
  const promised = end - start + 1;
  response.set({
    'Accept-Ranges': 'bytes',
    'Content-Type': mediaContentType(path),
    'Content-Length': String(promised),
  });
  if (range) response.status(206).set('Content-Range', `bytes ${start}-${end}/${size}`);
  if (response.destroyed) return; // who has left would never close the file
  const bytes = read({ start, end });
  bytes.once('error', (error) => {
    console.warn('[TricasterConnectionController] Media stream failed:', messageOf(error));
    if (response.headersSent) response.destroy();
    else response.status(500).end();
  });
  response.once('close', () => bytes.destroy());
  let sent = 0;
  bytes.on('data', (piece: Buffer) => {
    sent += piece.length;
  });
  // The file became shorter meanwhile: whoever gets a clean end would wait for the rest.
  bytes.once('end', () => (sent < promised ? response.destroy() : response.end()));
  bytes.pipe(response, { end: false });
}
