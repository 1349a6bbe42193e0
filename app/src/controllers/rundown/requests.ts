import type { Request, RequestHandler, Response } from 'express';
import { messageOf } from '../../utils/errors.ts';
import { isFalseLike, isNothing, isRecord, leadingInteger, leadingIntegerOrHex } from '../../utils/looseValues.ts';

/** A request that is answered with `{ status: "error", message }` and changes nothing. */
export class Refusal extends Error {
  constructor(
    message: string,
    readonly statusCode = 400,
  ) {
    super(message);
  }
}

export type Body = Record<string, unknown>;

export function bodyOf(request: Request): Body {
  return isRecord(request.body) ? request.body : {};
}

/** Refuses the request unless every value was sent, null included. */
export function needPresent(message: string, ...values: unknown[]): void {
  if (values.includes(undefined)) throw new Refusal(message);
}

/** Refuses the request when a value is absent, null, false, 0 or the empty text. */
export function needFilled(message: string, ...values: unknown[]): void {
  if (values.some(isFalseLike)) throw new Refusal(message);
}

export function needList(message: string, value: unknown): unknown[] {
  if (!Array.isArray(value)) throw new Refusal(message);
  return value;
}

/** The rundown a request names; undefined for the working one. */
export function rundownIdOf(value: unknown): number | undefined {
  return isNothing(value) || value === '' ? undefined : checkedRundownId(leadingInteger(value));
}

/** The same for a new order, which also reads hexadecimal ids and refuses the empty text. */
export function rundownIdOfOrder(value: unknown): number | undefined {
  return isNothing(value) ? undefined : checkedRundownId(leadingIntegerOrHex(value));
}

function checkedRundownId(id: number): number | undefined {
  if (Number.isNaN(id)) throw new Refusal('invalid playlistId');
  return id || undefined;
}

type Handler = (request: Request, response: Response) => void;

/** Answers refusals; every other failure goes to the server's last error handler. */
export function refusing(handle: Handler): RequestHandler {
  return (request, response) => {
    try {
      handle(request, response);
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      response.status(error.statusCode).json({ status: 'error', message: error.message });
    }
  };
}

/** Answers every failure itself: what isn't a refusal is a 500 with the error's message. */
export function answering(handle: Handler): RequestHandler {
  return refusing((request, response) => {
    try {
      handle(request, response);
    } catch (error) {
      throw error instanceof Refusal ? error : new Refusal(messageOf(error), 500);
    }
  });
}
