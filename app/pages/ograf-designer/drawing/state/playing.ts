import { totalOf } from '../../../../shared/designer/document.ts';
import { board } from './board.ts';

/** A hold in which nothing moves passes in this time. */
const FOLDED_HOLD_MS = 1000;

/** Plays the timeline from where it stands, or from its beginning when it is at its end. */
export function togglePlaying(): void {
  if (board.get().isPlaying) board.set({ isPlaying: false });
  else play();
}

function play(): void {
  const { time, document } = board.get();
  board.set({ isPlaying: true, time: time >= totalOf(document.durations) ? 0 : time });
  let last = performance.now();
  const step = (at: number) => {
    if (!board.get().isPlaying) return;
    const passed = Math.max(0, at - last);
    last = at;
    const { document: drawn, time: before } = board.get();
    const total = totalOf(drawn.durations);
    const next = Math.min(total, before + passed * paceAt(before));
    board.set({ time: next, isPlaying: next < total });
    requestAnimationFrame(step);
  };
  requestAnimationFrame(step);
}

function paceAt(time: number): number {
  const { layers, durations } = board.get().document;
  const { start, hold } = durations;
  const isHeld = time >= start && time < start + hold;
  const isInside = (at: number) => at > start && at < start + hold;
  const moves = layers.some(({ timelineKeyframes }) => timelineKeyframes.some((key) => isInside(key.time)));
  return isHeld && !moves ? Math.max(1, hold / FOLDED_HOLD_MS) : 1;
}
