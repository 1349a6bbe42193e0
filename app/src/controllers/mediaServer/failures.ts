import type { Request, RequestHandler, Response } from 'express';
import { isRefusal, messageOf, ServiceError } from '../../utils/errors.ts';

/** A handler whose refusals are answered as they are, and everything else in the words of `told`. */
export function answeringFor(
  what: string,
  told: (error: unknown) => string,
  handle: (request: Request, response: Response) => unknown,
): RequestHandler {
  return async (request, response) => {
    try {
      await handle(request, response);
    } catch (error) {
      if (response.headersSent || response.destroyed) return void response.destroy();
      const status = (error instanceof ServiceError && error.statusCode) || 500;
      if (!isRefusal(error)) console.error(`[MediaServerController] ${what} error:`, error);
      response.status(status).json({ error: isRefusal(error) ? messageOf(error) : told(error) });
    }
  };
}
