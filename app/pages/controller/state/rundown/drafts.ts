import { keyOf, type Row } from '../../model/rundown.ts';
import { desk } from '../desk.ts';
import { edit, typeOn } from './edits.ts';
import { renew } from './newIds.ts';
import type { Patch } from './server.ts';

// What somebody types after he has added a row is for that row, however long the server needs to name it.

let count = 0;

/** Stands in the form from now on. The id is its own until the server has drawn one. */
export function beginDraft(values: Record<string, unknown>): Row {
  const draft = { placement: '', bucketId: null, ...values, id: -++count } as Row;
  desk.set({ drafts: [...desk.get().drafts, draft], fresh: keyOf(draft) });
  return draft;
}

export const isDraft = ({ id }: Row) => id < 0;

export const writeDraft = (id: number, patch: Patch) =>
  desk.set({ drafts: desk.get().drafts.map((each) => (each.id === id ? { ...each, ...patch } : each)) });

/** The row stands in the rundown of this turn: the form goes on with that. */
export function endDraft(begun: Row, id: number, turn: number | null): void {
  const typed = Object.entries(takeDraft(begun)).filter(([field, value]) => value !== begun[field]);
  renew(begun.id, id);
  if (!typed.length) return;
  if (turn === desk.get().turn) edit(id, Object.fromEntries(typed));
  else typeOn(turn, id, Object.fromEntries(typed));
}

const refused = new Set<number>();
export const isRefused = ({ id }: Row) => refused.has(id);

/** The server didn't add it. Whoever still types there finds his words when he tries again. */
export function refuseDraft({ id }: Row): void {
  refused.add(id);
  letGo(id);
}

/** As it was written up to now; it stands here no more. */
export function takeDraft({ id }: Row): Row {
  const { drafts } = desk.get();
  const draft = drafts.find((each) => each.id === id)!;
  desk.set({ drafts: drafts.filter((each) => each !== draft) });
  letGo(id);
  return draft;
}

function letGo(id: number): void {
  if (desk.get().fresh === String(id)) desk.set({ fresh: null });
}
