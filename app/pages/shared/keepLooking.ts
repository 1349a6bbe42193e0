/** Looks again so long after each answer, until the given function is called: questions without an answer never pile up. */
export function keepLooking(look: () => Promise<unknown>, ms: number): () => void {
  let hasEnded = false;
  let waiting = setTimeout(again, ms);
  async function again() {
    await look().catch(() => {});
    if (!hasEnded) waiting = setTimeout(again, ms);
  }
  return () => {
    hasEnded = true;
    clearTimeout(waiting);
  };
}
