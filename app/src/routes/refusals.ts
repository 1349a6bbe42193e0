import type { Request, RequestHandler, Response } from 'express';
import { ServiceError } from '../utils/errors.ts';

export const refusal = (statusCode: number, message: string) => new ServiceError(message, { statusCode });

/** Refusals are answered as `{ status: "error", error }`; other failures go to the server's own error answer. */
export function answeringRefusals(handle: (request: Request, response: Response) => unknown): RequestHandler {
  return async (request, response) => {
    try {
      await handle(request, response);
    } catch (error) {
      if (!(error instanceof ServiceError) || !error.statusCode || response.headersSent) throw error;
      response.status(error.statusCode).json({ status: 'error', error: error.message });
    }
  };
}
