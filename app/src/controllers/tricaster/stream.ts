import type { Request, Response } from 'express';
import { streamNdiAudio } from '../../ndi/playback/NdiAudioTranscode.ts';
import { parseByteRange } from '../../services/media/byteRange.ts';
import { readMedia } from '../../services/media/fileCalls.ts';
import { mediaContentType } from '../../services/media/mediaContentType.ts';
import { inferMediaType } from '../../services/media/mediaPaths.ts';
import { mediaSourceOf } from '../../services/media/sources/index.ts';
import type { MediaFile } from '../../services/media/sources/MediaSource.ts';
import type { TricasterConnection } from '../../services/switchers/TricasterConnectionService.ts';
import { isRefusal, messageOf, refusal } from '../../utils/errors.ts';
import { asText, limited } from '../../utils/looseValues.ts';
import { proxying } from './failures.ts';
import { isTruthy } from './isTruthy.ts';
import type { TricasterConnectionController } from './TricasterConnectionController.ts';

const LONGEST_SECONDS = 24 * 60 * 60;

/** The bytes of a media file, for pages, outputs and the engine's sound. */
export function streamRoutes(sources: TricasterConnectionController) {
  return {
    streamMedia: proxying('Failed to stream media', async (request, response) => {
      const connection = sources.getOwnedConnection(request);
      const { path, filename, audio, start } = request.query;
      const mediaPath = asText(path || filename).trim();
      if (!mediaPath) throw refusal('Media path required');
      if (inferMediaType(mediaPath) === 'media') {
        throw refusal('Media streaming requires a video, audio, or image file', 415);
      }
      const file = await availableFile(connection, mediaPath);
      if (response.destroyed) return;
      if (request.method === 'HEAD') response.set('Content-Length', String(file.size)).end();
      else if (isTruthy(audio)) await sendSound(response, file, limited(start, 0, LONGEST_SECONDS, 0));
      else sendFile(request, response, connection.id, file);
    }),
  };
}

async function availableFile(connection: TricasterConnection, mediaPath: string): Promise<MediaFile> {
  const source = mediaSourceOf(connection);
  const file = await source.open(connection, mediaPath).catch((error) => {
    console.warn('[TricasterConnectionController] Media path is unavailable:', messageOf(error));
    if (isRefusal(error)) return null;
    throw error;
  });
  if (!file) throw refusal('Media file is not available to this Torva client/server', 404);
  if (file.size === 0) throw refusal('Media file is not available', 404);
  return file;
}

async function sendSound(response: Response, file: MediaFile, start: number): Promise<void> {
  response.set({
    'Content-Type': 'audio/x-matroska',
    'Cache-Control': 'private, no-store',
    'X-Torva-NDI-Audio-Only': 'matroska-remux',
  });
  await streamNdiAudio(response, file.path, 'TricasterConnectionController', { start });
}

function sendFile(request: Request, response: Response, connectionId: number, file: MediaFile): void {
  const { path, size, changedAt } = file;
  const range = parseByteRange(request.headers.range, size);
  if (range === null) {
    response.status(416).set('Content-Range', `bytes */${size}`).end();
    return;
  }
  const etag = `W/"${size.toString(16)}-${Math.trunc(changedAt.getTime()).toString(16)}"`;
  response.set({ 'Cache-Control': 'private, no-cache', ETag: etag, 'Last-Modified': changedAt.toUTCString() });
  if (!range && request.headers['if-none-match'] === etag) {
    response.status(304).end();
    return;
  }
  const { start, end } = range ?? { start: 0, end: size - 1 };
  response.set({
    'Accept-Ranges': 'bytes',
    'Content-Type': mediaContentType(path),
    'Content-Length': String(end - start + 1),
  });
  if (range) response.status(206).set('Content-Range', `bytes ${start}-${end}/${size}`);
  const bytes = readMedia(connectionId, path, { start, end });
  bytes.once('error', (error) => {
    console.warn('[TricasterConnectionController] Media stream failed:', messageOf(error));
    if (response.headersSent) response.destroy();
    else response.status(500).end();
  });
  response.once('close', () => bytes.destroy());
  bytes.pipe(response);
}
