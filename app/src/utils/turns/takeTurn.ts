import { setImmediate as nextTurn } from 'node:timers/promises';
import { FairQueue } from './FairQueue.ts';

/** Nobody notices a turn of the loop that takes so long. */
const FULL_MS = 20;

const line = new FairQueue({ atOnce: 1, ofOne: Infinity, ofAll: Infinity });
let begunAt: number | undefined;

/** Whether what accounts asked for has filled this turn of the loop. */
function isFull(): boolean {
  begunAt ??= beginTurn();
  return performance.now() - begunAt > FULL_MS;
}

function beginTurn(): number {
  setImmediate(() => {
    begunAt = undefined;
  });
  return performance.now();
}

/**
 * Does what an account asks for: at once, as long as there is room in this turn of the loop. The rest waits, the accounts
 * in turn: thousands of requests that come together would keep the loop from everybody else until the last is done.
 */
export function takeTurn(account: string, work: () => void): void {
  if (line.has(account) || isFull()) void line.run(account, () => whenThereIsRoom(work));
  else work();
}

async function whenThereIsRoom(work: () => void): Promise<void> {
  while (isFull()) await nextTurn();
  work();
}
