const LANES = ['torva-slow-1', 'torva-slow-2', 'torva-slow-3'];

let last: Promise<unknown> = Promise.resolve();

/**
 * For requests that take long. A browser opens six connections to a server, for all its pages together: these leave the
 * others to the keys, whatever is open in other windows.
 */
export function slowly<T>(run: () => Promise<T>): Promise<T> {
  if (navigator.locks) return inFreeLane(run);
  // Addresses that aren't secure have no locks.
  const done = last.then(run);
  last = done.catch(() => {});
  return done;
}

async function inFreeLane<T>(run: () => Promise<T>): Promise<T> {
  const others = new AbortController();
  return new Promise((resolve, reject) => {
    let isTaken = false;
    const take = async () => {
      if (isTaken) return;
      isTaken = true;
      others.abort();
      await run().then(resolve, reject);
    };
    for (const lane of LANES) {
      navigator.locks.request(lane, { signal: others.signal }, take).catch(() => {}); // another lane was free first
    }
  });
}
