import type { RequestHandler } from 'express';
import { config } from '../config/index.ts';

const STATIC_FILE = /\.(js|css|png|jpg|svg)$/;

function cacheControlOf(path: string): string {
  if (path.startsWith('/dist/')) return 'no-store';
  if (path.startsWith('/static/') || STATIC_FILE.test(path)) return `public, max-age=${config.cache.staticMaxAge}`;
  return 'no-cache, must-revalidate';
}

/** Gives every answer a `Cache-Control` before its handler runs; handlers may set their own. */
export const cachePolicy: RequestHandler = (request, response, next) => {
  if (!response.hasHeader('Cache-Control')) response.set('Cache-Control', cacheControlOf(request.path));
  next();
};
