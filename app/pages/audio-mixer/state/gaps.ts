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

function lostBlocks(): [key: string, blocks: number][] {
  const { status } = engine.get();
  const outputs = Object.entries(status?.outputs ?? {});
  return [
    ...microphonesIn(status).map((microphone): [string, number] => [keyOf(microphone), microphone.underflows]),
    ...outputs.map(([outputId, { audioUnderruns, microphone }]): [string, number] => [
      keyOf({ outputId }),
      audioUnderruns - microphone.underflows,
    ]),
  ];
}

const losses = new Map<string, Losses>();

/** Breaks within the last minute, by strip: in a microphone's sound, or in what else plays on an output. */
export const gaps = createStore<Record<string, number>>({});

export const inGaps = (count: number): string => (count === 1 ? '1 gap' : `${count} gaps`);

engine.subscribe(() => {
  const now = performance.now();
  for (const [key, blocks] of lostBlocks()) {
    const before = losses.get(key) ?? { blocks, lastAt: Number.NEGATIVE_INFINITY, gaps: [] };
    const isLosing = blocks > before.blocks;
    const isNew = isLosing && now - before.lastAt > APART_MS;
    const recent = [...before.gaps, ...(isNew ? [now] : [])].filter((at) => now - at < RECENT_MS);
    losses.set(key, { blocks, lastAt: isLosing ? now : before.lastAt, gaps: recent });
    if ((gaps.get()[key] ?? 0) !== recent.length) gaps.set({ [key]: recent.length });
  }
});
