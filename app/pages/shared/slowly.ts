const LANES = ['torva-slow-1', 'torva-slow-2', 'torva-slow-3'];

/** A media source by its id, or all that sends whole files. */
type Road = number | 'files';

/** So many requests of one road are under way at once: a source that hangs leaves a lane to the others. */
const MOST_OF_ONE = 2;
const roads = new Map<Road, Promise<unknown>[]>();

/**
 * For requests that take long. A browser opens six connections to a server, for all its pages together: these leave the
 * others to the keys, whatever is open in other windows.
 */
export function slowly<T>(run: () => Promise<T>, road?: Road): Promise<T> {
  if (road === undefined) return inLane(run);
  const ahead = roads.get(road) ?? [];
  const done = Promise.resolve(ahead.at(-MOST_OF_ONE)).then(() => inLane(run));
  roads.set(road, [...ahead.slice(1 - MOST_OF_ONE), done.catch(() => {})]);
  return done;
}

let last: Promise<unknown> = Promise.resolve();

function inLane<T>(run: () => Promise<T>): Promise<T> {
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
