import { setImmediate } from 'node:timers/promises';
import type { RequestHandler } from 'express';
import { isDesktopRuntime } from '../config/index.ts';
import { FairQueue } from '../utils/FairQueue.ts';

const line = new FairQueue({ atOnce: 1, ofOne: Infinity, ofAll: Infinity });

/**
 * Stands before routes that read and answer megabytes. The hosted service does one such thing in each turn of the loop,
 * so that graphics pass in between, and who asks for many waits for his own.
 */
export const accountsInTurn: RequestHandler = (request, response, next) => {
  if (isDesktopRuntime()) return next();
  const { json } = response;
  // Writing an answer out takes as long as finding it.
  response.json = (answer) => {
    void setImmediate().then(() => json.call(response, answer));
    return response;
  };
  void line.run(String(request.user?.id ?? request.ip), async () => {
    await setImmediate();
    next();
    await setImmediate();
  });
};
