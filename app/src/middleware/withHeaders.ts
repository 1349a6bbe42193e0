import type { RequestHandler } from 'express';

/** Gives these headers to whatever answers a request. */
export const withHeaders =
  (headers: Record<string, string>): RequestHandler =>
  (_request, response, next) => {
    response.set(headers);
    next();
  };

export const neverStored = withHeaders({ 'Cache-Control': 'no-store' });
