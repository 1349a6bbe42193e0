import type { ErrorRequestHandler, RequestHandler } from 'express';
import { isRefusal, toldOf } from '../utils/errors.ts';

/** The answers of last resort, the same for every route. */
export const ErrorHandler = {
  handle(): ErrorRequestHandler {
    return (error, request, response, _next) => {
      // What may be exposed is the caller's fault: he hung up, or sent too much. Of others the stack alone: a member may
      // be the body, with a password in it.
      const hasHungUp = request.destroyed && !request.complete;
      if (!hasHungUp && !isRefusal(error) && !error?.expose) console.error('[Error]', error?.stack ?? error);
      if (response.headersSent) {
        response.destroy();
        return;
      }
      const body: { error: string; stack?: string } = {
        error: (error?.message && toldOf(error)) || 'Internal server error',
      };
      if (process.env.NODE_ENV === 'development') body.stack = error?.stack;
      if (error?.retryAfter) response.set('Retry-After', String(error.retryAfter));
      response.status(error?.statusCode || 500).json(body);
    };
  },

  notFound(): RequestHandler {
    return (_request, response) => {
      response.status(404).json({ error: 'Not found' });
    };
  },
};
