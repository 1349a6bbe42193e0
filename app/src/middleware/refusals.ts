import type { Request, RequestHandler, Response } from 'express';
import { messageOf } from '../utils/errors.ts';

/** A part of a service's message, and the status that it is answered with. */
export type Refusal = [fragment: string, status: number];

/** A handler with the refusals it expects, answered as `{ error }`; every other failure goes to the error answer. */
export function refusingByMessage(
  refusals: Refusal[],
  handle: (request: Request, response: Response) => unknown,
): RequestHandler {
  return async (request, response) => {
    try {
      await handle(request, response);
    } catch (error) {
      const message = messageOf(error);
      const refusal = refusals.find(([fragment]) => message.includes(fragment));
      if (!refusal) throw error;
      refuse(response, refusal[1], message);
    }
  };
}

export function refuse(response: Response, status: number, error: string): void {
  response.status(status).json({ error });
}
