import type { Edit } from '../../../../shared/designer/arrange.ts';
import {
  type DesignerDocument,
  type DesignerDurations,
  type Segment,
  totalOf,
} from '../../../../shared/designer/document.ts';
import { momentIn } from '../../../../shared/designer/durations.ts';
import type { LayerType } from '../../../../shared/designer/layerState.ts';
import { emptyDocument } from '../../../../shared/designer/newLayer.ts';
import type { KeyPlace, Moment } from '../../../../shared/designer/tracks.ts';
import { createStore } from '../../../shared/store.ts';
import { bench } from '../../bench.ts';

export type Tool = 'select' | LayerType;
export type Tab = 'layer' | 'try' | 'assistant';

/** A stretch between two keyframes of one property, by the one that begins it. */
export interface Stretch extends Required<KeyPlace> {
  layer: string;
}

interface Step {
  before: DesignerDocument;
  /** What was being changed; null for a step that stands alone. */
  what: string | null;
}

interface Board {
  document: DesignerDocument;
  /** As the library has it. */
  saved: DesignerDocument;
  past: readonly Step[];
  future: readonly DesignerDocument[];
  selected: readonly string[];
  /** Layers that the assistant has just changed, until the next click. */
  lit: readonly string[];
  /** Milliseconds into the timeline. */
  time: number;
  /** Where one went last: from there on, other lengths move the time along. */
  stood: Moment;
  isPlaying: boolean;
  tool: Tool;
  tab: Tab;
  /** Layers whose values are shown below them, and groups whose layers are. */
  unfolded: readonly string[];
  stretch: Stretch | null;
  /** What couldn't be done. */
  notice: string;
}

const MOST_STEPS = 300;

export const board = createStore<Board>(freshBoard(emptyDocument()));

function freshBoard(document: DesignerDocument): Board {
  return {
    document,
    saved: document,
    past: [],
    future: [],
    selected: [],
    lit: [],
    time: document.durations.start,
    stood: { time: document.durations.start, durations: document.durations },
    isPlaying: false,
    tool: 'select',
    tab: 'layer',
    unfolded: [],
    stretch: null,
    notice: '',
  };
}

export const open = (document: DesignerDocument) => board.set(freshBoard(document));

// ---- steps

/** Counts presses and moves of the focus: one drag, or what is typed into one field, is one step to undo. */
let hand = 0;
for (const event of ['pointerdown', 'focusin'] as const) window.addEventListener(event, () => void hand++, true);

/**
 * Changes the drawing, as a step that can be undone. Further changes of the same thing, by the same hand, take the place
 * of the first: each must say how it is to be, not by how much it differs.
 */
export function change(edit: Edit, thing?: string): void {
  const { document, past } = board.get();
  const what = thing === undefined ? null : `${hand} ${thing}`;
  const last = past.at(-1);
  const goesOn = what !== null && last?.what === what;
  const before = goesOn ? last.before : document;
  const after = edit(before);
  if (after === document) return;
  show(after, goesOn ? past : [...past, { before, what }].slice(-MOST_STEPS), []);
}

export function undo(): void {
  const { document, past, future } = board.get();
  const last = past.at(-1);
  if (last) show(last.before, past.slice(0, -1), [document, ...future]);
}

export function redo(): void {
  const { document, past, future } = board.get();
  const [next, ...rest] = future;
  if (next) show(next, [...past, { before: document, what: null }], rest);
}

function show(document: DesignerDocument, past: readonly Step[], future: readonly DesignerDocument[]): void {
  const { selected, stood, saved } = board.get();
  const isThere = (id: string) => document.layers.some((layer) => layer.id === id);
  board.set({
    document,
    past,
    future,
    selected: selected.every(isThere) ? selected : selected.filter(isThere),
    time: momentIn(document.durations, stood),
    tab: tabAfterTrial(),
    lit: [],
    notice: '',
  });
  bench.set({ isChanged: document !== saved, leave: null });
}

/** What a graphic is called in the library holds for its earlier steps too. */
export function entitle(title: Partial<DesignerDocument>): void {
  const entitled = (document: DesignerDocument) => ({ ...document, ...title });
  const { document, past, future } = board.get();
  board.set({
    document: entitled(document),
    past: past.map((step) => ({ ...step, before: entitled(step.before) })),
    future: future.map(entitled),
  });
}

// ---- where one stands

export const now = (): Moment => ({ time: board.get().time, durations: board.get().document.durations });

export function goTo(time: number): void {
  board.set({ isPlaying: false });
  standAt(Math.round(time));
}

export function standAt(wanted: number): void {
  const { durations } = board.get().document;
  const time = Math.min(totalOf(durations), Math.max(0, wanted));
  board.set({ time, stood: { time, durations } });
}

export const partAt = (time: number, { start, hold }: DesignerDurations): Segment =>
  time < start ? 'start' : time <= start + hold ? 'hold' : 'end';

/** Each part has a place of its own to stand in: before anything has come, in the hold, and when all is gone. */
export function placeOfPart(part: Segment, durations: DesignerDurations): number {
  return { start: 0, hold: durations.start, end: totalOf(durations) }[part];
}

export const select = (...selected: string[]) => board.set({ selected, stretch: null, tab: tabAfterTrial() });

/** Whoever goes on drawing ends a trial; the assistant stays, as it changes what is selected. */
function tabAfterTrial(): Tab {
  const { tab } = board.get();
  return tab === 'try' ? 'layer' : tab;
}

export const selectedLayers = () => {
  const { document, selected } = board.get();
  return document.layers.filter(({ id }) => selected.includes(id));
};
