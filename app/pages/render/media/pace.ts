/** Nobody sees a picture that is so little late. */
const UNSEEN_SECONDS = 0.02;
const MOST = 0.1;

/**
 * How fast a picture must play for the next second, after it came `late` by some seconds. A browser never makes up for
 * what a busy computer held up, but the sound that the engine sends goes by the clock.
 */
export function paceAfter(late: number): number {
  if (Math.abs(late) < UNSEEN_SECONDS) return 1;
  return 1 + Math.min(MOST, Math.max(-MOST, late));
}
