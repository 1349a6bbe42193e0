import { createStore } from '../shared/store.ts';
import type { Draft } from './model.ts';
import { schedule } from './state.ts';

interface Opened {
  /** The booking in the form, as the calendar has it; null while none is open. */
  draft: Draft | null;
  /** What was changed in the form and isn't stored yet. */
  edits: Partial<Draft>;
  /** Counts the forms, so that each begins afresh. */
  turn: number;
  question: Question | null;
  /** What opens once nothing would be lost with the form any more. */
  next: Draft | null;
  /** A colleague has stored something else meanwhile where there are such changes. */
  rival: Rival | null;
}

/** What somebody wants to do and can't take back. */
interface Question {
  says: string;
  /** The key that does it all the same. */
  act: string;
  run: () => void;
}

interface Rival {
  name: string;
  fields: string[];
}

const ANSWERED = { question: null, next: null };
export const opened = createStore<Opened>({ draft: null, edits: {}, turn: 0, rival: null, ...ANSWERED });

/** What would be lost with the form. */
export const lossOf = () => (Object.keys(opened.get().edits).length ? 'What you changed isn’t stored yet.' : '');

export const ask = (question: Question) => opened.set({ question, next: null });
export const askToDiscard = (run: () => void) => ask({ says: lossOf(), act: 'Discard it', run });
export const stay = () => opened.set(ANSWERED);

/** Opens another booking, or none; what isn't stored is asked for first. */
export function open(draft: Draft | null): void {
  const isOpen = draft?.id !== undefined && draft.id === opened.get().draft?.id;
  const change = () => opened.set({ draft, edits: {}, turn: opened.get().turn + 1, rival: null, ...ANSWERED });
  if (isOpen) stay();
  else if (lossOf()) {
    askToDiscard(change);
    opened.set({ next: draft });
  } else change();
}

/** Something read for a form may come when another one is open. */
export function edit(turn: number, patch: Partial<Draft>): void {
  const { draft, edits, turn: now } = opened.get();
  if (draft && turn === now) opened.set({ edits: editsOf(draft, { ...edits, ...patch }), ...ANSWERED });
}

/** What was put back as it was is no edit: it follows the calendar again. */
const editsOf = (draft: Draft, fields: Partial<Draft>): Partial<Draft> =>
  Object.fromEntries(Object.entries(fields).filter(([field, value]) => !isSame(value, draft[field as keyof Draft])));

export const isSame = (one: unknown, other: unknown) => one === other || JSON.stringify(one) === JSON.stringify(other);

/** The form's booking is stored, or deleted: it makes room, unless somebody went on typing meanwhile. */
export function settle(turn: number, stored: Draft | null): void {
  if (turn !== opened.get().turn) return;
  const left = stored ? { draft: stored, edits: editsOf(stored, opened.get().edits) } : { edits: {} };
  opened.set({ ...left, rival: null });
  if (!lossOf()) open(opened.get().next);
}

/** An open form follows what colleagues do to its booking. */
schedule.subscribe(() => {
  const { draft, edits, rival } = opened.get();
  const news = draft && schedule.get().calendar?.blocks.find(({ id }) => id === draft.id);
  if (!news || news === draft) return;
  const theirs = Object.keys(editsOf(draft, news));
  const own = editsOf(news, edits);
  const fields = Object.keys(own).filter((field) => theirs.includes(field));
  const name = news.updatedByName ?? 'Somebody';
  const clash = fields.length ? { name, fields: [...(rival?.fields ?? []), ...fields] } : rival;
  opened.set({ draft: news, edits: own, rival: clash });
});

/** Gives up one's own changes where a colleague has stored something else. */
export function yieldToRival(): void {
  const { edits, rival, turn } = opened.get();
  const own = Object.entries(edits).filter(([field]) => !rival?.fields.includes(field));
  opened.set({ edits: Object.fromEntries(own), turn: turn + 1, rival: null });
}
