import { gather } from './gather.ts';

declare global {
  /** Pages of the desktop have it. */
  var collectGarbage:
    | undefined
    | ((how: { type: 'major'; flavor: 'regular' | 'last-resort'; execution: 'async' }) => Promise<void>);
}

const REGULARLY_MS = 30_000;

/**
 * For a moment after something large has left. On its own the browser cleans up only when much has gathered, and the
 * page stands for a quarter of a second meanwhile; little at a time takes less than a picture.
 */
export const tidyUp = gather(
  () => globalThis.collectGarbage?.({ type: 'major', flavor: 'last-resort', execution: 'async' }),
  2000,
);

/** Something always gathers, of pictures above all. */
export const keepTidy = () => setInterval(tidyUp, REGULARLY_MS);
