import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import type { Request, Response } from 'express';
import {
  ensureNdiAlphaVideoCache,
  getNdiAlphaVideoCacheSource,
  hasNdiAlphaCopy,
  pipeProgressiveNdiAlphaCache,
} from '../../ndi/playback/NdiAlphaVideoCache.ts';
import { contentsForTake } from '../../services/media/contents.ts';
import { type Form, formFor } from '../../services/media/forms.ts';
import { buildNdiTranscodeArgs } from '../../services/media/ndiTranscodes.ts';
import { sharedRun } from '../../services/media/SharedRun.ts';
import type { MediaFile } from '../../services/media/sources/MediaSource.ts';
import { tiffPicture } from '../../services/media/tiffPicture.ts';
import { messageOf, refusal } from '../../utils/errors.ts';
import { ffmpegExecutable } from '../../utils/ffmpegExecutable.ts';
import { limited } from '../../utils/looseValues.ts';
import { pipeFfmpeg, runFfmpeg } from '../../utils/runFfmpeg.ts';
import { breakOff } from '../../utils/web/breakOff.ts';
import { isTruthy } from './isTruthy.ts';
import { sendFile } from './sendFile.ts';

const LONGEST_SECONDS = 24 * 60 * 60;
const LIVE = { 'Cache-Control': 'private, no-store' };
const CACHED = 'X-Torva-NDI-Alpha-Cache';
const FORM = 'X-Torva-NDI-Transcoded';

export const startIn = ({ query }: Request): number => limited(query.start, 0, LONGEST_SECONDS, 0);

/** How a live form is called, and what it is. */
const H264 = { name: 'h264-fast', type: 'video/mp4' };
const LARGEST_STILL = { width: 3840, height: 2160, format: 'png' } as const;
const MADE = {
  h264: H264,
  silent: H264,
  sound: { name: 'aac', type: 'audio/mp4' },
  png: { name: 'png', type: 'image/png' },
};

/** The form of a file that a request wants: only pages of outputs can't read every file. */
export async function formWanted(
  { query }: Request,
  mediaPath: string,
  opening: MediaFile | Promise<MediaFile>,
): Promise<Form> {
  return isTruthy(query.ndi)
    ? formFor(mediaPath, await contentsForTake(opening), isTruthy(query.preserveAlpha))
    : 'file';
}

/** Sends a file in a form that is made for the page of an output. */
export async function sendForOutput(
  request: Request,
  response: Response,
  file: MediaFile,
  form: Exclude<Form, 'file'>,
): Promise<void> {
  if (form === 'transparent') await sendTransparent(request, response, file, isTruthy(request.query.prepare));
  else await sendMade(request, response, file, form);
}

/** Only makes the copy that is played later when that is all that is wanted. */
export async function sendTransparent(
  request: Request,
  response: Response,
  file: MediaFile,
  isPreparing: boolean,
): Promise<void> {
  requireFfmpeg();
  if (isPreparing) await prepareCopy(response, file);
  // of a library across a network no more is read than plays
  else if (startIn(request) > 0 || file.bounds || !(await sendCopy(request, response, file))) {
    sendAlphaLive(request, response, file);
  }
}

function requireFfmpeg(): void {
  if (!ffmpegExecutable) throw refusal('ffmpeg is not installed on this computer', 503);
}

/** Tells a page whether it can search in what it will get: it can't in what is made while it plays. */
export async function tellForm(response: Response, form: Form, file?: MediaFile): Promise<void> {
  const hasCopy = form === 'transparent' && file !== undefined && (await hasNdiAlphaCopy(file));
  if (hasCopy) response.set(CACHED, 'hit');
  response.set('Accept-Ranges', form === 'file' || hasCopy ? 'bytes' : 'none');
}

/**
 * A browser whose stream broke off asks for the rest of it. Made anew from its beginning, the picture would stand still
 * for long and then come late: the page asks anew, for where the clip is by then.
 */
const wantsTheRest = ({ headers }: Request): boolean => /^bytes=(?!0-)/.test(headers.range ?? '');

function refuseTheRest(request: Request): void {
  if (wantsTheRest(request)) throw refusal('What is made while it plays can’t be continued', 410);
}

async function sendMade(request: Request, response: Response, file: MediaFile, form: keyof typeof MADE): Promise<void> {
  const { name, type } = MADE[form];
  const picture = form === 'png' && (await tiffPicture(file, LARGEST_STILL));
  if (picture) return void response.set({ ...LIVE, 'Content-Type': type, [FORM]: name }).end(picture);
  requireFfmpeg();
  refuseTheRest(request);
  const { input } = file;
  const isHlg = (await contentsForTake(file))?.isHlg;
  const run = runFfmpeg(buildNdiTranscodeArgs(input, form, startIn(request), isHlg), { purpose: `${name} stream` });
  response.set({ ...LIVE, 'Content-Type': type, [FORM]: name });
  const { code, stopped, failure, words } = await pipeFfmpeg(run, response);
  const tag = '[TricasterConnectionController] NDI transcoder';
  if (failure) console.warn(`${tag} failed to start:`, messageOf(failure));
  else if (code && !stopped) {
    console.warn(`${tag} exited:`, { code, mode: name, error: words.trim().slice(0, 1000) });
  }
}

/** Makes the light copy of a transparent clip before it is played. */
async function prepareCopy(response: Response, file: MediaFile): Promise<void> {
  try {
    const { cacheHit } = await ensureNdiAlphaVideoCache(file);
    response.set(CACHED, cacheHit ? 'hit' : 'built').json({ success: true, prepared: true, cacheHit });
  } catch (error) {
    console.warn('[TricasterConnectionController] Could not prepare NDI alpha cache:', messageOf(error));
    throw refusal('Could not prepare smooth alpha video playback', 500);
  }
}

/** The light copy, finished or growing; false when there can't be one. */
async function sendCopy(request: Request, response: Response, file: MediaFile): Promise<boolean> {
  try {
    const { path, build } = await getNdiAlphaVideoCacheSource(file);
    if (build) {
      if (wantsTheRest(request)) return false;
      response.set({
        ...LIVE,
        'Content-Type': 'video/webm',
        [FORM]: 'vp9-alpha-progressive-cache',
        [CACHED]: 'building',
      });
      void pipeProgressiveNdiAlphaCache(build, response).catch((error) => {
        console.warn('[TricasterConnectionController] Progressive alpha cache failed:', messageOf(error));
        breakOff(response);
      });
      return true;
    }
    const { size, mtime: changedAt } = await stat(path);
    response.set({ [FORM]: 'vp9-alpha-cached', [CACHED]: 'hit' });
    sendFile(request, response, { path, size, changedAt }, (range) => createReadStream(path, range));
    return true;
  } catch (error) {
    console.warn('[TricasterConnectionController] Could not prepare NDI alpha cache:', messageOf(error));
    response.set(CACHED, 'fallback');
    return false;
  }
}

/** Made while it plays, once for both outputs. */
function sendAlphaLive(request: Request, response: Response, file: MediaFile): void {
  refuseTheRest(request);
  const start = startIn(request);
  const args = buildNdiTranscodeArgs(file.input, 'transparent', start);
  const { run, isShared } = sharedRun(file, args, { name: 'NDI alpha transcoder', mode: 'vp9-alpha-shared' });
  const form = { [FORM]: 'vp9-alpha', 'X-Torva-NDI-Transcode-Shared': isShared ? '1' : '0' };
  response.set({ ...LIVE, 'Content-Type': 'video/webm', ...form });
  run.join(response);
}
