import { createStore } from '../shared/store.ts';

/** What lies on the bench: a short form, or a drawing; without a `graphic` (its name in the template list) a new one. */
export type Work = { view: 'form' } | { view: 'drawing'; graphic: string | null };

interface Bench {
  work: Work;
  /** Counts what was laid on the bench, so that "New" starts afresh also from a new one. */
  turn: number;
  /** Whether something would be lost with the work. */
  isChanged: boolean;
  /** What somebody wants to do although that is so; the page asks. */
  leave: (() => void) | null;
  /** Whether the list of earlier graphics is open. */
  isOpening: boolean;
}

export const bench = createStore<Bench>({
  work: workInAddress(),
  turn: 0,
  isChanged: false,
  leave: null,
  isOpening: false,
});

/** What would be lost with the work. */
export const lossOf = () => (bench.get().isChanged ? 'This graphic is not saved yet.' : '');

function workInAddress(): Work {
  const address = new URLSearchParams(location.search);
  return address.has('form') ? { view: 'form' } : { view: 'drawing', graphic: address.get('graphic') };
}

/** Lays another graphic on the bench; what isn't saved is asked for first. */
export function take(work: Work): void {
  const change = () => {
    history.replaceState(null, '', addressOf(work));
    bench.set({ work, turn: bench.get().turn + 1, isChanged: false, leave: null });
  };
  if (lossOf()) bench.set({ leave: change });
  else change();
}

/** The work stays on the bench, and is in the library now: the window opens it again. */
export function settle(graphic = ''): void {
  if (!graphic) return;
  const work: Work = { view: 'drawing', graphic };
  history.replaceState(null, '', addressOf(work));
  bench.set({ work });
}

function addressOf(work: Work): string {
  if (work.view === 'form') return '?form';
  return work.graphic ? `?${new URLSearchParams({ graphic: work.graphic })}` : location.pathname;
}
