/*
 * Streams media files, trying the nearest supply first: a local copy, then the machine that has
 * the file, and last the file opened here. Whichever it is, formWanted decides whether the request
 * gets the file as it is or a converted form. HEAD requests are told the headers only, while
 * others go through sendWanted or are relayed. After each wait the code checks whether the client
 * is still there before it begins anything costly.
 */
import type { Request, Response } from 'express';
import { RECORD_END, RECORD_START } from '../../../shared/recordLibrary.ts';
import type { Form } from '../../services/media/forms.ts';
import { inferMediaType } from '../../services/media/mediaPaths.ts';
import { openMedia, recentFile } from '../../services/media/recentFiles.ts';
import { mediaSourceOf } from '../../services/media/sources/index.ts';
import type { MediaFile, MediaSource } from '../../services/media/sources/MediaSource.ts';
import { boundsTold } from '../../services/media/sources/recordLibrary.ts';
import type { CachedMediaHandle } from '../../services/mediaCache/CopyStore.ts';
import { copyFor, fileOf } from '../../services/mediaCache/localMedia.ts';
import { getConnectionSourceLabel, sourceTypeOf } from '../../services/switchers/sourceTypes.ts';
import type { TricasterConnection } from '../../services/switchers/TricasterConnectionService.ts';
import { isRefusal, messageOf, refusal } from '../../utils/errors.ts';
import { asText } from '../../utils/looseValues.ts';
import { passOn } from '../../utils/web/passOn.ts';
import { proxying } from './failures.ts';
import { isTruthy } from './isTruthy.ts';
import { markPlayout, sendCopy, tellCopy } from './localCopies.ts';
import { mediaPathIn } from './mediaPathIn.ts';
import { formWanted, sendForOutput, startIn, tellForm } from './outputForms.ts';
import { sendFile } from './sendFile.ts';
import { sendDecodedSound, sendSound } from './sendSound.ts';
import type { TricasterConnectionController } from './TricasterConnectionController.ts';

/**
 * The headers that passOn may take over from another machine's answer. The content policy is not
 * among them, because answerFromThere sets its own.
 */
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
      const { prepare, sourceOnly } = request.query;
      const mediaPath = mediaPathIn(request.query);
      if (inferMediaType(mediaPath) === 'media') {
        throw refusal('Media streaming requires a video, audio, or image file', 415);
      }
      // Comes before the copy is looked up, so even a clip with a local copy is refused. HEAD
      // requests pass.
      if (isTruthy(prepare) && request.method === 'GET' && sourceTypeOf(connection) === 'record_library') {
        throw refusal('Remote alpha pre-caching is not available', 501);
      }
      markPlayout(sources.copies, request, response);
      // sourceOnly=1 goes past a local copy to the source itself; other values, "true" among them,
      // do not.
      const copy = asText(sourceOnly) === '1' ? null : await copyFor(sources.copies, connection, mediaPath);
      if (copy) return answerFromCopy(request, response, copy, connection, mediaPath);
      const { relay } = mediaSourceOf(connection);
      // False means that nothing has been sent yet, so the file can still be opened here.
      if (relay && (await answerFromThere(request, response, connection, mediaPath, relay))) return;
      const recent = relay && recentFile(connection, mediaPath);
      const file = recent ?? (await availableFile(connection, mediaPath));
      const form = await formWanted(request, mediaPath, file);
      // Whoever left while the form was worked out would otherwise start a conversion for nobody.
      if (response.destroyed) return;
      if (request.method === 'HEAD') {
        if (isTruthy(request.query.ndi)) await tellForm(response, form, file);
        response.set({ 'Content-Length': String(file.size), ...boundsTold(file.bounds) }).end();
      } else await sendWanted(request, response, file, form, () => sendFile(request, response, file, file.read));
    }),
  };
}

/** What another machine sends of its file; false when only this computer can make what is wanted. */
async function answerFromThere(
  request: Request,
  response: Response,
  connection: TricasterConnection,
  mediaPath: string,
  relay: NonNullable<MediaSource['relay']>,
): Promise<boolean> {
  // it is looked into only for a page that may not read it
  const isForPage = isTruthy(request.query.ndi);
  // Called only when ndi is set, and its result is handed on without waiting, so formWanted may
  // receive a file or a promise of one.
  const opening = () => recentFile(connection, mediaPath) ?? availableFile(connection, mediaPath);
  const form = isForPage ? await formWanted(request, mediaPath, opening()) : 'file';
  const flags = flagsMadeThere(request, form);
  // Counts as answered, since nobody is left; false would make streamMedia go on and open the
  // file.
  if (response.destroyed) return true;
  const method = request.method === 'HEAD' ? 'HEAD' : 'GET';
  if (method === 'HEAD' && isForPage) await tellForm(response, form);
  // An empty set of flags is still truthy and asks for the plain file. Only undefined skips the
  // relay, and the answer is then left to this computer.
  const answer = flags && (await relay(connection, mediaPath, { method, range: request.headers.range, form: flags }));
  if (!answer) return false;
  response.set('Content-Security-Policy', 'sandbox'); // whatever it sends is no page of ours
  await passOn(answer, response, PASSED_ON, getConnectionSourceLabel(connection));
  return true;
}

async function answerFromCopy(
  request: Request,
  response: Response,
  copy: CachedMediaHandle,
  connection: TricasterConnection,
  mediaPath: string,
): Promise<void> {
  // The close event has already passed, so a listener added now would never run and the copy would
  // stay held.
  if (response.closed) return copy.release();
  // Set before the first wait, so the copy is given back however the answer ends.
  response.once('close', copy.release);
  response.set('X-Torva-Record-Cache', 'hit');
  const file = fileOf(connection, copy);
  const form = await formWanted(request, mediaPath, file);
  if (request.method === 'HEAD') {
    if (isTruthy(request.query.ndi)) await tellForm(response, form, file);
    tellCopy(response, copy, mediaPath);
  } else await sendWanted(request, response, file, form, () => sendCopy(request, response, file, mediaPath));
}

/** The sound alone, a form for an output, or the file as it is. */
async function sendWanted(
  request: Request,
  response: Response,
  file: MediaFile,
  form: Form,
  sendIt: () => void,
): Promise<void> {
  const { audio, decoded, preserveAlpha, prepare } = request.query;
  // Sound goes before any form, and decoded means nothing without audio. If a transparent clip is
  // to be prepared but the form is the file itself, there is nothing to make, so a short JSON
  // answer says it is ready.
  if (isTruthy(audio) && isTruthy(decoded)) sendDecodedSound(response, file, startIn(request));
  else if (isTruthy(audio)) await sendSound(response, file, 'TricasterConnectionController', startIn(request));
  else if (form !== 'file') await sendForOutput(request, response, file, form);
  else if (isTruthy(preserveAlpha) && isTruthy(prepare))
    response.json({ success: true, prepared: true, cacheHit: true });
  else sendIt();
}

/**
 * The flags for another machine that has the file: it sends files as they are, their sound alone, and transparent clips.
 * Nothing when only this computer can make what is wanted, as all that begins later than the file.
 */
function flagsMadeThere(request: Request, form: Form): Record<string, string> | undefined {
  const { audio, decoded, prepare } = request.query;
  // For example, audio=1 gives { audio: '1' }, but audio=1 with start=5 gives undefined and the
  // sound is made here.
  if (startIn(request) > 0 || isTruthy(decoded)) return undefined;
  if (isTruthy(audio)) return { audio: '1' };
  if (form === 'transparent') return { ndi: '1', preserveAlpha: '1', ...(isTruthy(prepare) && { prepare: '1' }) };
  // Forms other than the transparent one and the file itself are made here.
  return form === 'file' ? {} : undefined;
}

/**
 * Opens a file or refuses with 404. A refusal from openMedia is logged and becomes the same 404 as
 * a missing file, so its own reason stays in the log; other errors are logged and thrown on.
 */
async function availableFile(connection: TricasterConnection, mediaPath: string): Promise<MediaFile> {
  const file = await openMedia(connection, mediaPath).catch((error) => {
    console.warn('[TricasterConnectionController] Media path is unavailable:', messageOf(error));
    if (isRefusal(error)) return null;
    throw error;
  });
  if (!file) throw refusal('Media file is not available to this Torva client/server', 404);
  // An empty file would leave no byte to send: its last position would be -1.
  if (file.size === 0) throw refusal('Media file is not available', 404);
  return file;
}
