/*
 * Connects the cache of local media copies with HTTP responses: it reports a running playout to
 * the cache, sends the bytes of a media file, or describes a copy by its headers alone.
 */
import type { Request, Response } from 'express';
import { mediaContentType } from '../../services/media/mediaContentType.ts';
import type { MediaFile } from '../../services/media/sources/MediaSource.ts';
import { boundsTold } from '../../services/media/sources/recordLibrary.ts';
import type { CachedMediaHandle } from '../../services/mediaCache/CopyStore.ts';
import type { RecordMediaCache } from '../../services/mediaCache/RecordMediaCache.ts';
import { isTruthy } from './isTruthy.ts';
import { sendBytes } from './sendFile.ts';

/** While an output or the engine reads a clip, downloads wait. */
export function markPlayout(copies: RecordMediaCache, request: Request, response: Response): void {
  const { ndi, audio } = request.query;
  // A response that is already destroyed may have emitted its close event, and the playout begun
  // for it would then never be ended.
  if (request.method !== 'GET' || response.destroyed || ![ndi, audio].some(isTruthy)) return;
  // beginPlayout gives back the function that ends the playout, so it ends with the response,
  // whether that was finished or broken off.
  response.once('close', copies.beginPlayout());
}

/** The browser needs no second copy on the same disk. */
export function sendCopy(request: Request, response: Response, file: MediaFile, mediaPath: string): void {
  response.set('Cache-Control', 'private, no-store');
  sendBytes(request, response, { path: mediaPath, size: file.size }, (range) => file.read(range));
}

/**
 * Answers without a body: size, type and bounds of a copy are all that the caller learns.
 */
export function tellCopy(response: Response, { size, bounds }: CachedMediaHandle, mediaPath: string): void {
  response.set({ 'Content-Length': String(size), 'Content-Type': mediaContentType(mediaPath) });
  response.set(boundsTold(bounds)).end();
}
