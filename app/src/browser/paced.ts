/** Runs at most once an interval; a call that came too early is made up for at its end. */
export function paced(intervalMs: number, run: () => void): () => void {
  let resting = false;
  let wanted = false;
  const ask = () => {
    wanted = resting;
    if (resting) return;
    run();
    resting = true;
    setTimeout(() => {
      resting = false;
      if (wanted) ask();
    }, intervalMs).unref();
  };
  return ask;
}
