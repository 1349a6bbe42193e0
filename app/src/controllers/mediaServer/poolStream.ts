/*
 * Delivers one file of the shared pool, in a form that the query chooses: as it is, as sound, or
 * as transparent video. The file is found and checked before any form is considered, so missing
 * and forbidden paths are refused alike for all of them. HEAD requests are answered from the
 * file's details without sending content.
 */
import type { Request } from 'express';
import { openFile } from '../../services/media/sources/folderFiles.ts';
import type { MediaFile } from '../../services/media/sources/MediaSource.ts';
import { insidePool } from '../../services/pool/insidePool.ts';
import type { SharedPool } from '../../services/pool/MediaServerHostService.ts';
import { refusal } from '../../utils/errors.ts';
import { asText } from '../../utils/looseValues.ts';
import { sendTransparent, tellForm } from '../tricaster/outputForms.ts';
import { sendFile } from '../tricaster/sendFile.ts';
import { sendSound } from '../tricaster/sendSound.ts';
import { answeringFor } from './failures.ts';
import type { MediaServerController } from './MediaServerController.ts';

/**
 * Used for the check of the path and also handed to openFile, so that both can refuse in the same
 * words.
 */
const OUTSIDE = 'Media path is outside the shared pool';
/**
 * Matches a single range in bytes with either end left out: "bytes=0-" and "bytes=-100" fit,
 * "items=0-10" and "bytes=0-1,5-6" don't.
 */
const RANGE = /^\s*bytes=\d*-\d*\s*$/i;

/** The bytes of a file in the pool, as other desktops show, play and copy it. */
export function poolStreamRoutes({ mediaServerHostService: host }: MediaServerController) {
  return {
    streamPoolMedia: answeringFor(
      'Pool stream',
      () => 'Shared media file is unavailable',
      async (request, response) => {
        const file = await requestedFile(host.getSharedPool(), request);
        // The other side may have hung up while the file was being opened.
        if (response.destroyed) return;
        const { audio, ndi, preserveAlpha, prepare } = request.query;
        // Comes before the flags for sound and video, so that asking about a file doesn't start a
        // conversion.
        if (request.method === 'HEAD') {
          await tellForm(response, queryFlag(preserveAlpha) ? 'transparent' : 'file', file);
          response.set({ 'Content-Length': String(file.size), 'Last-Modified': file.changedAt.toUTCString() }).end();
        } else if (queryFlag(audio)) await sendSound(response, file, 'MediaServerController');
        else if (queryFlag(ndi) && queryFlag(preserveAlpha)) {
          await sendTransparent(request, response, file, queryFlag(prepare));
        } else {
          // other units, and several parts at once, are answered with the whole file
          if (!RANGE.test(request.headers.range ?? '')) delete request.headers.range;
          sendFile(request, response, file, (range) => file.read(range));
        }
      },
    ),
  };
}

/**
 * "1", "Yes" and "ON" switch a flag on; "0" and longer texts such as "true1" don't, as the whole
 * value has to match.
 */
const queryFlag = (value: unknown) => /^(true|1|yes|on)$/i.test(asText(value));

async function requestedFile(pool: SharedPool, { query }: Request): Promise<MediaFile> {
  const path = await insidePool(pool, asText(query.path || query.filename).trim());
  if (!path) throw refusal(OUTSIDE, 403);
  const file = await openFile(pool, path, OUTSIDE);
  if (!file) throw refusal('Shared media file is unavailable', 404);
  // An empty file counts as missing, so what follows can't meet a size of zero.
  if (file.size === 0) throw refusal('Media file not found', 404);
  return file;
}
