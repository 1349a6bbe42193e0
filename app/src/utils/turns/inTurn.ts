import { isDesktopRuntime } from '../../config/runtime.ts';

/** By their callers, of whom the next one stands first. */
const waiting = new Map<string, Set<() => void>>();
let isBusy = false;

/**
 * Does work for callers that nobody knows, a little in each turn of the loop: the loop that does it also sends out the
 * pictures, and neither the number nor the haste of strangers may hold that up. Who brings thousands waits for his own.
 */
export function inTurn(caller: string, work: () => void): void {
  waiting.set(caller, (waiting.get(caller) ?? new Set()).add(work));
  if (isBusy) return;
  isBusy = true;
  setImmediate(workOn);
}

/** The hosted service has thousands of callers, and its turns are long while accounts bring much. */
const atOnce = () => (isDesktopRuntime() ? 1 : 5);

function workOn(): void {
  isBusy = waiting.size > 0;
  if (!isBusy) return;
  const start = performance.now();
  // In the next turn, what the work promised is done as well.
  setImmediate(() => restFor(performance.now() - start));
  let room = atOnce();
  for (const [caller, own] of waiting) {
    const [work] = own;
    own.delete(work!);
    waiting.delete(caller);
    if (own.size > 0) waiting.set(caller, own);
    work!();
    room -= 1;
    if (room === 0) return;
  }
}

/** Work that took longer was held up: the computer had too much to do, or slept. */
const LONGEST_REST_MS = 1000;

/** On a desktop they get half of the loop at most. */
function restFor(milliseconds: number): void {
  if (isDesktopRuntime()) setTimeout(workOn, Math.min(milliseconds, LONGEST_REST_MS));
  else workOn();
}
