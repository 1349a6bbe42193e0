import type { Request, RequestHandler, Response } from 'express';
import { messageOf, refusal, ServiceError, toldOf } from '../utils/errors.ts';
import { asText, recordOf } from '../utils/looseValues.ts';

export type Body = Record<string, unknown>;
type Handler = (request: Request, response: Response) => unknown;

export function bodyOf(request: Request): Body {
  return recordOf(request.body);
}

export function answerError(response: Response, status: number, error: string): void {
  response.status(status).json({ status: 'error', error });
}

/** Fields of a form as people typed them; empty when they are missing or can't have been typed. */
export function typedIn<Name extends string>(request: Request, ...names: Name[]): Record<Name, string> {
  const body = bodyOf(request);
  return Object.fromEntries(names.map((name) => [name, asText(body[name])])) as Record<Name, string>;
}

/** Answers refusals with `{ status: "error" }` and their message under the given key; other failures go on. */
export function refusing(key: 'message' | 'error', handle: Handler): RequestHandler {
  return async (request, response) => {
    try {
      await handle(request, response);
    } catch (error) {
      const statusCode = statusOf(error);
      if (!statusCode || response.headersSent) throw error;
      response.status(statusCode).json({ status: 'error', [key]: messageOf(error) });
    }
  };
}

/** Answers every failure in the same way, those that nobody foresaw with 500. */
export function answering(key: 'message' | 'error', handle: Handler, logged?: string): RequestHandler {
  return refusing(key, async (request, response) => {
    try {
      await handle(request, response);
    } catch (error) {
      if (statusOf(error)) throw error;
      if (logged) console.error(logged, error);
      throw refusal(toldOf(error), 500);
    }
  });
}

function statusOf(error: unknown): number | undefined {
  return error instanceof ServiceError ? error.statusCode : undefined;
}
