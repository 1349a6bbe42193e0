import { groupKey, orderAfterReturn, type Row } from '../../model/rundown.ts';
import { rowIn, rowsInOrder } from '../../model/scene.ts';
import { desk } from '../desk.ts';
import { rejoin } from './deletion.ts';
import { idNow } from './newIds.ts';
import { change } from './rows.ts';
import { select } from './selection.ts';
import { remember, stepping } from './undo.ts';

/** How rows follow each other, and which of them share a timeline. */
const arrangementOf = (rows: readonly Row[]) => rows.map(({ id, bucketId }) => `${id} ${bucketId}`).join();

/** Does something that moves or groups these rows, so that it can be taken back. */
export const arrange = (moved: readonly Row[], work: (turn: number | null) => Promise<unknown>): Promise<void> =>
  stepping((at) => rememberBefore(at, moved, work));

async function rememberBefore(
  at: number,
  moved: readonly Row[],
  work: (turn: number | null) => Promise<unknown>,
): Promise<void> {
  const { rows: before, turn } = desk.get();
  const order = rowsInOrder(before);
  await work(turn);
  const { rows, turn: now } = desk.get();
  if (now !== turn || arrangementOf(rows) === arrangementOf(before)) return;
  followReleased(moved);
  remember({ at, takeBack: () => putBack(moved, order, turn) });
}

/** Only what was moved goes back: since then others may have moved rows, and new ones may have come. */
async function putBack(moved: readonly Row[], before: readonly Row[], turn: number | null) {
  const ask = (path: string, body: object) => change('The rows did not go back', path, body, turn);
  for (const row of moved) {
    const id = idNow(row.id);
    const group = rowIn(desk.get(), String(id))?.bucketId;
    if (group === undefined || group === row.bucketId) continue;
    const answer = row.bucketId
      ? await rejoin(row, row.bucketId, turn)
      : await ask('uncouple', { bucketId: group, itemIds: [id] });
    if (!answer) return undefined;
  }
  const idsOf = (rows: readonly Row[]) => rows.map(({ id }) => idNow(id));
  const order = orderAfterReturn(rowsInOrder(desk.get().rows), new Set(idsOf(moved)), idsOf(before));
  if (!(await ask('reorder', { order }))) return undefined;
  followReleased(moved);
  return moved.length > 1 ? 'The rows are back where they were' : 'The row is back where it was';
}

/** A group that was selected here is no more: its rows are. */
function followReleased([first]: readonly Row[]): void {
  const { rows, selected } = desk.get();
  const isGone =
    selected?.startsWith('group:') && !rows.some(({ bucketId }) => bucketId && groupKey(bucketId) === selected);
  if (first && isGone) select(String(idNow(first.id)));
}
