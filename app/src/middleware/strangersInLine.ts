import { setTimeout as pause } from 'node:timers/promises';
import type { NextFunction, Request, RequestHandler, Response } from 'express';
import { FairQueue } from '../utils/turns/FairQueue.ts';
import { countedAs } from '../utils/web/countedAs.ts';

export type Passing = [Request, Response, NextFunction];

export const LONGEST_READING_MS = 30_000;
const LONGEST_SENDING_MS = 1000;
/** Megabytes that come without a pause keep the memory busy, and whoever needs it. */
const PAUSE_MS = 50;
const REFUSAL_MS = 1000;

/**
 * Lets a request go on when it is its turn, until `done`, until it is answered, or until its sender has been gone for a
 * while. For one who doesn't read the answer nobody waits long.
 */
export function untilAnswered(
  [, response]: Passing,
  goOn: (done: () => void) => void,
  afterHangingUpMs = 0,
): Promise<void> {
  return new Promise((done) => {
    if (response.closed) return done();
    response.once('close', () => setTimeout(done, afterHangingUpMs).unref());
    const { end, destroy } = response;
    response.end = (...last: unknown[]) => {
      setTimeout(done, LONGEST_SENDING_MS).unref();
      return end.apply(response, last as Parameters<typeof end>);
    };
    response.destroy = (error) => {
      done();
      return destroy.call(response, error);
    };
    goOn(done);
  });
}

/** The same for what he brings along. Who takes too long over it, or brings too much, is cut off. */
export function readInLine(line: FairQueue, passing: Passing, read: (done: () => void) => void): void {
  const [request, response, next] = passing;
  const reading = async () => {
    const impatience = setTimeout(() => request.destroy(), LONGEST_READING_MS);
    await untilAnswered(passing, read);
    clearTimeout(impatience);
    await pause(PAUSE_MS);
  };
  line.run(countedAs(request), reading).catch((error) => {
    response.set('Connection', 'close');
    // At once he would be back at once.
    setTimeout(next, REFUSAL_MS, error);
  });
}

const line = new FairQueue({ atOnce: 1, ofOne: 20, ofAll: 200 });

/**
 * Stands before routes that read, describe or pack many files. Strangers pass one at a time, each behind his own
 * earlier requests: many at once would take the loop from the outputs.
 */
export const strangersInLine: RequestHandler = (...passing) => {
  const [request, , next] = passing;
  if (request.isKnown) next();
  else line.run(countedAs(request), () => untilAnswered(passing, () => next())).catch(next);
};
