import type { Request } from 'express';
import { Remembered } from '../../utils/kept/Remembered.ts';

const outcomes = new Remembered<unknown>({ ageMs: 600_000, items: 100 });

/**
 * A browser repeats a request when its connection breaks before the answer: also a POST, and several times. So does
 * whoever presses the key once more. By the key that all of them carry, they get the first one's outcome, and nobody
 * gets a mail twice.
 */
export function sendOnce<Outcome>(request: Request, send: () => Promise<Outcome>): Promise<Outcome> {
  const key = request.get('Idempotency-Key');
  return key ? (outcomes.get(`${request.path} ${key}`, send) as Promise<Outcome>) : send();
}
