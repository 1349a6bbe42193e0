/*
 * Answers two requests for pictures: a thumbnail of a media file, and a drawing of an audio file's
 * waveform. Both handlers first resolve the connection through the controller's ownership check
 * and read the path from the query. They then turn loose query values into a bounded wish, ask the
 * shared previews service for the picture, and end in sendPicture, which sets the headers and
 * writes the bytes.
 */
import type { Response } from 'express';
import { inferMediaType } from '../../services/media/mediaPaths.ts';
import { pictureOf } from '../../services/media/previews/MediaPreviews.ts';
import type { Picture } from '../../services/media/sources/MediaSource.ts';
import { lookInto } from '../../services/mediaCache/localMedia.ts';
import { refusal } from '../../utils/errors.ts';
import { asText, leadingInteger, limited } from '../../utils/looseValues.ts';
import { proxying } from './failures.ts';
import { isTruthy } from './isTruthy.ts';
import { mediaPathIn } from './mediaPathIn.ts';
import type { TricasterConnectionController } from './TricasterConnectionController.ts';

const LONGEST_SECONDS = 24 * 60 * 60;
/**
 * A browser may keep the picture but has to ask again before using it, and shared caches may not
 * store it.
 */
const FRESH = { 'Cache-Control': 'private, no-cache' };

/** Small pictures of media files for the controller's lists. */
export function previewRoutes(sources: TricasterConnectionController) {
  const { copies, previews } = sources;
  return {
    icon: proxying('Failed to fetch TriCaster thumbnail', async (request, response) => {
      const connection = sources.getOwnedConnection(request);
      const { res, q, time, frame, preferFrame } = request.query;
      const wish = {
        width: limited(leadingInteger(res), 96, 1280, 240),
        quality: limited(leadingInteger(q), 40, 100, 60),
        time: asText(time).trim() ? limited(time, 0, LONGEST_SECONDS, 0) : undefined,
      };
      // A blank time stays undefined, so time=0 is still a wish for a moment: it alone makes
      // prefersFrame true, without frame or preferFrame.
      const prefersFrame = wish.time !== undefined || [frame, preferFrame].some(isTruthy);
      sendPicture(
        response,
        await previews.picture(connection, mediaPathIn(request.query), wish, { prefersFrame }),
        FRESH,
      );
    }),

    mediaWaveform: proxying('Failed to analyze audio waveform', async (request, response) => {
      const connection = sources.getOwnedConnection(request);
      const path = mediaPathIn(request.query);
      // The type is judged from the path alone, before lookInto is called, so a video path ends
      // here with 415.
      if (inferMediaType(path) !== 'audio') throw refusal('Waveform analysis requires an audio file', 415);
      const { width, height, start, duration } = request.query;
      const wish = {
        width: limited(leadingInteger(width), 240, 1600, 900),
        height: limited(leadingInteger(height), 48, 240, 96),
        start: limited(start, 0, LONGEST_SECONDS, 0),
        duration: limited(duration, 0, LONGEST_SECONDS, 0),
      };
      // The file exists only as the callback's argument, so both refusals and the drawing happen
      // inside it. A missing file and one of zero bytes are both answered with 404.
      const picture = await lookInto(copies, connection, path, async (file) => {
        if (!file) throw refusal('Audio file is not available to this Torva client/server', 404);
        if (file.size === 0) throw refusal('Audio file is not available', 404);
        return previews.waveform(connection, path, file, wish);
      });
      sendPicture(response, pictureOf(picture), FRESH);
    }),
  };
}

/**
 * The caller's headers are spread first, so Content-Type and the policy set here win over the same
 * keys passed in.
 */
export function sendPicture(
  response: Response,
  { bytes, contentType }: Picture,
  headers: Record<string, string>,
): void {
  // a drawing may hold scripts
  response
    .set({ ...headers, 'Content-Type': contentType, 'Content-Security-Policy': "default-src 'none'; sandbox" })
    .end(bytes);
}
