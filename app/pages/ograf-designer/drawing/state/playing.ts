import { totalOf } from '../../../../shared/designer/document.ts';
import { isHoldStill } from '../../../../shared/designer/durations.ts';
import { board, standAt } from './board.ts';

/** A hold in which there is nothing to see passes in this time. */
const FOLDED_HOLD_MS = 1000;

/** Plays the timeline from where it stands, or from its beginning when it is at its end. */
export function togglePlaying(): void {
  if (board.get().isPlaying) board.set({ isPlaying: false });
  else play();
}

function play(): void {
  const { time, document } = board.get();
  if (time >= totalOf(document.durations)) standAt(0);
  board.set({ isPlaying: true });
  let last = performance.now();
  const step = (at: number) => {
    if (!board.get().isPlaying) return;
    const passed = Math.max(0, at - last);
    last = at;
    const { document: drawn, time: before } = board.get();
    const total = totalOf(drawn.durations);
    standAt(before + passed * paceAt(before));
    board.set({ isPlaying: board.get().time < total });
    requestAnimationFrame(step);
  };
  requestAnimationFrame(step);
}

function paceAt(time: number): number {
  const { document } = board.get();
  const { start, hold } = document.durations;
  const isHeld = time >= start && time < start + hold;
  const hasFootage = document.layers.some(({ type, visible }) => type === 'video' && visible);
  return isHeld && !hasFootage && isHoldStill(document) ? Math.max(1, hold / FOLDED_HOLD_MS) : 1;
}
