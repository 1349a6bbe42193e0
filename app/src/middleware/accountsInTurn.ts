import { setTimeout as pause, setImmediate } from 'node:timers/promises';
import type { RequestHandler } from 'express';
import { isDesktopRuntime } from '../config/index.ts';
import { FairQueue } from '../utils/turns/FairQueue.ts';
import { SerialQueue } from '../utils/turns/SerialQueue.ts';
import { callerInTurn } from '../utils/web/countedAs.ts';

const accounts = new SerialQueue();
const line = new FairQueue({ atOnce: 1, ofOne: Infinity, ofAll: Infinity });

/** Gives how long it took. */
async function inTurnsOfTheirOwn(work: () => void): Promise<number> {
  await setImmediate();
  const start = performance.now();
  work();
  await setImmediate();
  return performance.now() - start;
}

/** Nobody notices a graphic that waits so long. */
const SHORT_MS = 30;

/**
 * Stands before routes that read and answer megabytes. The hosted service does one such thing in each turn of the loop,
 * so that graphics pass in between; and who brings many long ones waits for his own, and gets a third of the loop at most.
 */
export const accountsInTurn: RequestHandler = (request, response, next) => {
  if (isDesktopRuntime()) return next();
  const { json } = response;
  // Writing an answer out takes as long as finding it.
  response.json = (answer) => {
    void setImmediate().then(() => json.call(response, answer));
    return response;
  };
  const account = callerInTurn(request);
  void accounts.run(account, async () => {
    const taken = await line.run(account, () => inTurnsOfTheirOwn(next));
    if (taken > SHORT_MS) await pause(2 * taken);
  });
};
