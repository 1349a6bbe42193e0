const PATIENCE = 1000;

/** Waits for what a graphic would like to have first, but never long: what comes late is told later. */
export async function inTime(work: Promise<unknown>, whenLate: () => void = () => {}, patience = PATIENCE) {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const late = new Promise<boolean>((resolve) => {
    timer = setTimeout(resolve, patience, true);
  });
  if (await Promise.race([work.then(() => false), late])) work.then(whenLate);
  clearTimeout(timer);
}
