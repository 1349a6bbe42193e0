import { setImmediate } from 'node:timers/promises';
import type { RequestHandler } from 'express';
import { isDesktopRuntime } from '../config/index.ts';
import { FairQueue } from '../utils/FairQueue.ts';

const line = new FairQueue({ atOnce: 1, ofOne: Infinity, ofAll: Infinity });

/**
 * Stands before routes that read and answer megabytes. The hosted service does one such thing in each turn of the loop,
 * so that graphics pass in between, and who asks for many waits for his own.
 */
export const accountsInTurn: RequestHandler = (request, _response, next) => {
  if (isDesktopRuntime()) return next();
  void line.run(String(request.user?.id ?? request.ip), async () => {
    await setImmediate();
    next();
  });
};
