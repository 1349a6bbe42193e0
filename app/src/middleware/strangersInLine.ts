import type { NextFunction, Request, RequestHandler, Response } from 'express';
import { FairQueue } from '../utils/FairQueue.ts';

type Passing = [Request, Response, NextFunction];

const LONGEST_READING_MS = 30_000;
/** Megabytes that come without a pause keep the memory busy, and whoever needs it. */
const PAUSE_MS = 50;

/** Lets a stranger's request go on when it is his turn. He keeps his place until `done`, or until he is answered. */
function takePlace(line: FairQueue, [request, response]: Passing, goOn: (done: () => void) => void): Promise<void> {
  return line.run(request.ip ?? '', async () => {
    if (response.closed) return;
    await new Promise<void>((done) => {
      response.once('close', done);
      goOn(done);
    });
  });
}

/** The same for what he brings along. Who takes too long over it, or brings too much, is cut off. */
export function readInLine(line: FairQueue, passing: Passing, read: (done: () => void) => void): void {
  const [request, response, next] = passing;
  const reading = takePlace(line, passing, (done) => {
    const impatience = setTimeout(() => request.destroy(), LONGEST_READING_MS);
    response.once('close', () => clearTimeout(impatience));
    read(() => {
      clearTimeout(impatience);
      setTimeout(done, PAUSE_MS);
    });
  });
  reading.catch((error) => {
    response.set('Connection', 'close');
    next(error);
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
  else takePlace(line, passing, () => next()).catch(next);
};
