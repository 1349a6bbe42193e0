import { createStore } from '../../shared/store.ts';
import { keyOf, microphonesIn } from '../model/strips.ts';
import { engine } from './engine.ts';

const RECENT_MS = 60_000;
/** The engine counts lost blocks of 200 ms: those that follow each other are one gap. */
const APART_MS = 700;

interface Losses {
  blocks: number;
  lastAt: number;
  gaps: readonly number[];
}

const losses = new Map<string, Losses>();

/** Breaks in the sound of each microphone within the last minute. */
export const gaps = createStore<Record<string, number>>({});

engine.subscribe(() => {
  const now = performance.now();
  for (const microphone of microphonesIn(engine.get().status)) {
    const key = keyOf(microphone);
    const { underflows: blocks } = microphone;
    const before = losses.get(key) ?? { blocks, lastAt: Number.NEGATIVE_INFINITY, gaps: [] };
    const isLosing = blocks > before.blocks;
    const isNew = isLosing && now - before.lastAt > APART_MS;
    const recent = [...before.gaps, ...(isNew ? [now] : [])].filter((at) => now - at < RECENT_MS);
    losses.set(key, { blocks, lastAt: isLosing ? now : before.lastAt, gaps: recent });
    if ((gaps.get()[key] ?? 0) !== recent.length) gaps.set({ [key]: recent.length });
  }
});
