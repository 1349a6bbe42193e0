import type { RequestHandler } from 'express';
import { FairQueue } from '../utils/FairQueue.ts';

const line = new FairQueue({ atOnce: 1, ofOne: 20, ofAll: 200 });

/**
 * Stands before routes that read, describe or pack many files. Strangers pass one at a time, each behind his own
 * earlier requests: many at once would take the loop from the outputs.
 */
export const strangersInLine: RequestHandler = (request, response, next) => {
  if (request.isKnown) return next();
  const untilAnswered = () =>
    new Promise<void>((done) => {
      if (response.closed) return done();
      response.once('close', done);
      next();
    });
  line.run(request.ip ?? '', untilAnswered).catch(next);
};
