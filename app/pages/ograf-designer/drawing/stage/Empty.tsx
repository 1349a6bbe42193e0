/*
 * Suggests how to begin while the picture is empty. The buttons do no work themselves: one turns
 * the board to the assistant, the other two tell the bench what to show.
 */
import { bench, take } from '../../bench.ts';
import { board } from '../state/board.ts';
import { library } from '../state/library.ts';

/** What there is to do with an empty picture. */
export function Empty() {
  const isOpening = library.use((state) => state.isBusy);
  // While the library is busy a graphic may be on its way, and calling the picture empty would be
  // too early.
  if (isOpening) return null;
  return (
    <div className="hint">
      <h1>An empty graphic</h1>
      <p>Choose a tool and draw, or drop a picture here. Or:</p>
      <div>
        <button type="button" className="button" onClick={() => board.set({ tab: 'assistant' })}>
          Describe it
        </button>
        <button type="button" className="button" onClick={() => take({ view: 'form' })}>
          Fill in a short form
        </button>
        <button type="button" className="button" onClick={() => bench.set({ isOpening: true })}>
          Open an earlier one
        </button>
      </div>
    </div>
  );
}
