import { isDesktopRuntime } from '../../config/runtime.ts';

const waiting = new Set<() => void>();
let isBusy = false;

/**
 * Does work for callers that nobody knows, first come first served and one piece in each turn of the loop: the loop
 * that does it also sends out the pictures, and neither the number nor the haste of strangers may hold that up.
 */
export function inTurn(work: () => void): void {
  waiting.add(work);
  if (isBusy) return;
  isBusy = true;
  setImmediate(workOn);
}

function workOn(): void {
  const [work] = waiting;
  if (!work) {
    isBusy = false;
    return;
  }
  waiting.delete(work);
  const start = performance.now();
  // In the next turn, what the work promised is done as well.
  setImmediate(() => restFor(performance.now() - start));
  work();
}

/** On a desktop they get half of the loop at most. */
function restFor(milliseconds: number): void {
  if (isDesktopRuntime()) setTimeout(workOn, milliseconds);
  else workOn();
}
