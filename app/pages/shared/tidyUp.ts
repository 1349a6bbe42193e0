import { THOROUGHLY } from '../../shared/cleaning.ts';
import { gather } from './gather.ts';

declare global {
  /** Pages of the desktop have it. */
  var collectGarbage: undefined | ((how: typeof THOROUGHLY) => Promise<void>);
}

/** For when something large has left. */
export const tidyUp = gather(() => globalThis.collectGarbage?.(THOROUGHLY), 2000);
