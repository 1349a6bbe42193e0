import type { Request, Response } from 'express';
import { isMadeForOutputs } from '../../../shared/outputForm.ts';
import { RECORD_END, RECORD_START } from '../../../shared/recordLibrary.ts';
import { inferMediaType } from '../../services/media/mediaPaths.ts';
import { mediaSourceOf } from '../../services/media/sources/index.ts';
import type { MediaFile } from '../../services/media/sources/MediaSource.ts';
import { boundsTold } from '../../services/media/sources/recordLibrary.ts';
import type { CachedMediaHandle } from '../../services/mediaCache/CopyStore.ts';
import { copyFor, fileOf } from '../../services/mediaCache/localMedia.ts';
import { getConnectionSourceLabel, sourceTypeOf } from '../../services/switchers/sourceTypes.ts';
import type { TricasterConnection } from '../../services/switchers/TricasterConnectionService.ts';
import { isRefusal, messageOf, refusal } from '../../utils/errors.ts';
import { asText } from '../../utils/looseValues.ts';
import { passOn } from '../../utils/passOn.ts';
import { proxying } from './failures.ts';
import { isTruthy } from './isTruthy.ts';
import { markPlayout, sendCopy, tellCopy } from './localCopies.ts';
import { sendForOutput, startIn, tellForm } from './outputForms.ts';
import { sendFile } from './sendFile.ts';
import { sendSound } from './sendSound.ts';
import type { TricasterConnectionController } from './TricasterConnectionController.ts';

const PASSED_ON = [
  ...['accept-ranges', 'content-type', 'content-length', 'content-range', 'cache-control', 'etag', 'last-modified'],
  ...['x-torva-ndi-alpha-cache', 'x-torva-ndi-transcoded', 'x-torva-ndi-audio-only'],
  ...[RECORD_START, RECORD_END],
];

/** The bytes of a media file, for pages, outputs and the engine's sound. */
export function streamRoutes(sources: TricasterConnectionController) {
  return {
    streamMedia: proxying('Failed to stream media', async (request, response) => {
      const connection = sources.getOwnedConnection(request);
      const { path, filename, prepare, sourceOnly } = request.query;
      const mediaPath = asText(path || filename).trim();
      if (!mediaPath) throw refusal('Media path required');
      if (inferMediaType(mediaPath) === 'media') {
        throw refusal('Media streaming requires a video, audio, or image file', 415);
      }
      if (isTruthy(prepare) && request.method === 'GET' && sourceTypeOf(connection) === 'record_library') {
        throw refusal('Remote alpha pre-caching is not available', 501);
      }
      markPlayout(sources.copies, request, response);
      const copy = asText(sourceOnly) === '1' ? null : await copyFor(sources.copies, connection, mediaPath);
      if (copy) return answerFromCopy(request, response, copy, connection, mediaPath);
      const { relay } = mediaSourceOf(connection);
      const form = relay && formMadeThere(request, mediaPath);
      const method = request.method === 'HEAD' ? 'HEAD' : 'GET';
      const answer = form && (await relay(connection, mediaPath, { method, range: request.headers.range, form }));
      if (answer) {
        response.set('Content-Security-Policy', 'sandbox'); // whatever it sends is no page of ours
        return passOn(answer, response, PASSED_ON, getConnectionSourceLabel(connection));
      }
      const file = await availableFile(connection, mediaPath);
      if (response.destroyed) return;
      if (request.method === 'HEAD') {
        await tellForm(request, response, file);
        response.set({ 'Content-Length': String(file.size), ...boundsTold(file.bounds) }).end();
      } else await sendWanted(request, response, file, () => sendFile(request, response, file, file.read));
    }),
  };
}

async function answerFromCopy(
  request: Request,
  response: Response,
  copy: CachedMediaHandle,
  connection: TricasterConnection,
  mediaPath: string,
): Promise<void> {
  if (response.closed) return copy.release();
  response.once('close', copy.release);
  response.set('X-Torva-Record-Cache', 'hit');
  const file = fileOf(connection, copy);
  if (request.method === 'HEAD') tellCopy(response, copy, mediaPath);
  else await sendWanted(request, response, file, () => sendCopy(request, response, file, mediaPath));
}

/** The sound alone, a form for an output, or the file as it is. */
async function sendWanted(request: Request, response: Response, file: MediaFile, sendIt: () => void): Promise<void> {
  if (isTruthy(request.query.audio)) await sendSound(response, file, 'TricasterConnectionController', startIn(request));
  else if (shouldTranscodeForNdi(file.path, request.query)) await sendForOutput(request, response, file);
  else sendIt();
}

/**
 * The flags for another machine that has the file: it sends files as they are, their sound alone, and transparent clips.
 * Nothing when only this computer can make what is wanted: H.264, and all that begins later than the file.
 */
function formMadeThere(request: Request, path: string): Record<string, string> | undefined {
  const { audio, ndi, preserveAlpha, prepare } = request.query;
  const isSound = isTruthy(audio);
  if (!isSound && !shouldTranscodeForNdi(path, request.query)) return {};
  if (startIn(request) > 0 || !(isSound || isTruthy(preserveAlpha))) return undefined;
  const flags = Object.entries({ audio, ndi, preserveAlpha, prepare }).filter(([, flag]) => isTruthy(flag));
  return Object.fromEntries(flags.map(([name]) => [name, '1']));
}

/** Whether the page of an output can't read this file itself. */
export const shouldTranscodeForNdi = (path: string, { ndi, preserveAlpha }: Request['query']): boolean =>
  isTruthy(ndi) && inferMediaType(path) === 'video' && isMadeForOutputs(path, isTruthy(preserveAlpha));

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
