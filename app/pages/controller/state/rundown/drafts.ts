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

/** The row stands in the rundown of this turn, or was refused: the form goes on with that. Gives what was written. */
export function endDraft(begun: Row, id: number | undefined, turn: number | null): Row {
  const { drafts, fresh } = desk.get();
  const draft = drafts.find((each) => each.id === begun.id)!;
  const typed = Object.entries(draft).filter(([field, value]) => value !== begun[field]);
  if (id !== undefined) renew(begun.id, id);
  desk.set({ drafts: drafts.filter((each) => each !== draft), ...(fresh === keyOf(begun) && { fresh: null }) });
  if (id !== undefined && typed.length) {
    if (turn === desk.get().turn) edit(id, Object.fromEntries(typed));
    else typeOn(turn, id, Object.fromEntries(typed));
  }
  return draft;
}
