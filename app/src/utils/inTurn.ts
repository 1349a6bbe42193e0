const waiting = new Set<() => void>();

/**
 * Does work for callers that nobody knows, first come first served and one piece in each turn of the loop: the loop
 * that does it also sends out the pictures, and neither the number nor the haste of strangers may hold that up.
 */
export function inTurn(work: () => void): void {
  waiting.add(work);
  if (waiting.size === 1) setImmediate(workOn);
}

function workOn(): void {
  const [work] = waiting;
  try {
    work?.();
  } finally {
    waiting.delete(work!);
    if (waiting.size > 0) setImmediate(workOn);
  }
}
