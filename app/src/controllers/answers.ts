import type { NextFunction, Request, RequestHandler, Response } from 'express';
import { DISK_FULL, isFullDisk, messageOf, ServiceError, toldOf } from '../utils/errors.ts';
import { asText, recordOf } from '../utils/looseValues.ts';

export type Body = Record<string, unknown>;
export type Handler = (request: Request, response: Response, next: NextFunction) => unknown;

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

/** What a caller gets in place of an answer. */
export interface Told {
  status: number;
  body: object | string;
}

/** How an area speaks of failures. */
interface Manner {
  /** To whoever asked; what it has no words for goes on to the last handler. */
  tell: (error: unknown) => Told | undefined;
  /** To whoever looks after the system. */
  log?: (error: unknown) => void;
}

/** The one place where handlers that fail are answered. */
export function telling({ tell, log }: Manner, handle: Handler): RequestHandler {
  return async (request, response, next) => {
    try {
      await handle(request, response, next);
    } catch (error) {
      const told = tell(error);
      if (!told) throw error;
      // who has left is told nothing, and nobody is told half an answer and then another one
      if (!response.destroyed) log?.(error);
      if (response.headersSent || response.destroyed) response.destroy();
      else response.status(told.status).send(told.body);
    }
  };
}

/** Answers refusals with `{ status: "error" }` and their message under the given key; other failures go on. */
export const refusing = (key: 'message' | 'error', handle: Handler) =>
  telling({ tell: (error) => (statusOf(error) ? underKey(key, error) : undefined) }, handle);

interface Unforeseen {
  /** Begins the line in the log. */
  logged?: string;
  /** Told in place of the error's own words. */
  otherwise?: string;
}

/** Answers every failure in the same way, those that nobody foresaw with 500. */
export const answering = (
  key: 'message' | 'error',
  handle: Handler,
  { logged = '[Error]', otherwise }: Unforeseen = {},
) => telling({ tell: (error) => underKey(key, error, otherwise), log: unforeseen(logged) }, handle);

function underKey(key: string, error: unknown, otherwise?: string): Told {
  const status = statusOf(error);
  const words = status ? undefined : otherwise;
  return { status: status ?? 500, body: { status: 'error', [key]: words ?? toldOf(error) } };
}

/** `{ error }` with a refusal's own words; of what nobody foresaw, what the area says of it, unless the disk is full. */
export function plainly(error: unknown, otherwise: string, status = 500): Told {
  const refused = statusOf(error);
  const words = isFullDisk(error) ? DISK_FULL : otherwise;
  return { status: refused ?? status, body: { error: (refused && messageOf(error)) || words } };
}

export function statusOf(error: unknown): number | undefined {
  return error instanceof ServiceError ? error.statusCode : undefined;
}

/** Logs what has no status of its own. */
export const unforeseen = (tag: string) => (error: unknown) => {
  if (!statusOf(error)) console.error(tag, error);
};
