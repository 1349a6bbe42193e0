import type { Request, RequestHandler, Response } from 'express';
import { messageOf, ServiceError } from '../utils/errors.ts';
import { isRecord } from '../utils/looseValues.ts';

export type Body = Record<string, unknown>;
type Handler = (request: Request, response: Response) => void;

export function bodyOf(request: Request): Body {
  return isRecord(request.body) ? request.body : {};
}

/** An error that is answered with its own status and message. */
export function refusal(message: string, statusCode = 400): ServiceError {
  return new ServiceError(message, { statusCode });
}

/** Answers refusals with `{ status: "error", message }`; other failures go to the server's last error handler. */
export function refusing(handle: Handler): RequestHandler {
  return (request, response) => {
    try {
      handle(request, response);
    } catch (error) {
      const statusCode = statusOf(error);
      if (!statusCode) throw error;
      response.status(statusCode).json({ status: 'error', message: messageOf(error) });
    }
  };
}

/** Answers every failure with `{ status: "error" }` and its message under the given key. */
export function answering(key: 'message' | 'error', handle: Handler, logged?: string): RequestHandler {
  return (request, response) => {
    try {
      handle(request, response);
    } catch (error) {
      const statusCode = statusOf(error) ?? 500;
      if (logged && statusCode === 500) console.error(logged, error);
      response.status(statusCode).json({ status: 'error', [key]: messageOf(error) });
    }
  };
}

function statusOf(error: unknown): number | undefined {
  return error instanceof ServiceError ? error.statusCode : undefined;
}
