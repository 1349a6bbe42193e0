/*
 * Deletes the selected rows that are not on air, and can bring them back. `deleteSelected` sends
 * one request per row, collects those that went, and gives `remember` a function that adds them
 * again through `bringBack`. A row that returns gets a new id, which `renew` ties to the old one,
 * so `idNow` can still lead to it from rows saved earlier. Each `change` carries the turn read at
 * the start, so it is meant for the rundown in which the deletion began.
 */
import { attempt, say } from '../../../shared/notices.ts';
import { steady } from '../../../shared/steady.ts';
import { contentOf, keyOf, type Row } from '../../model/rundown.ts';
import { rowIn, rowsInOrder, titleIn } from '../../model/scene.ts';
import { startTime } from '../../model/timeline.ts';
import { leaveOut } from '../air/runs.ts';
import { desk } from '../desk.ts';
import { idNow, renew } from './newIds.ts';
import { change } from './rows.ts';
import { selectedRows, selectOnceDone } from './selection.ts';
import { remember, stepping } from './undo.ts';

/** On a slow line the key is soon pressed again. */
const underWay = new Set<number>();

/** Rows on air stay: a graphic must not lose its row while it is on the screen. */
export const removeSelected = (): Promise<void> => stepping(deleteSelected);

async function deleteSelected(at: number): Promise<void> {
  const { air, turn, rows: before } = desk.get();
  // A second press finds the same rows selected while their requests run. Without this filter they
  // would be deleted twice.
  const rows = selectedRows().filter(({ id }) => !underWay.has(id));
  const leaving = rows.filter((row) => !air.has(keyOf(row)));
  if (!leaving.length) {
    if (rows.length) sayOnAir(keyOf(rows[0]!));
    return;
  }
  const title = titleIn(desk.get(), keyOf(leaving[0]!));
  const order = rowsInOrder(before);
  const neighbour = order.slice(order.indexOf(leaving.at(-1)!) + 1)[0] ?? order[order.indexOf(leaving[0]!) - 1];
  const selectNext = selectOnceDone();
  const deleted: Row[] = [];
  for (const { id } of leaving) underWay.add(id);
  for (const row of leaving) {
    if (await change('The row was not deleted', 'delete', { id: row.id }, turn)) deleted.push(row);
    // Done whether the request succeeded or not, so that a row which stayed can be deleted later.
    underWay.delete(row.id);
  }
  // When another rundown has taken the desk meanwhile, its selection is left alone and no undo is
  // offered.
  if (!deleted.length || desk.get().turn !== turn) return;
  selectNext(neighbour ? keyOf(neighbour) : null);
  const [text, back] =
    deleted.length === 1
      ? [`${title} deleted`, `${title} is back`]
      : [`${deleted.length} rows deleted`, `${deleted.length} rows are back`];
  const takeBack = async () => {
    // A row leaves the list only once it is back. If the second of three fails, two remain, and
    // another call goes on from there.
    while (deleted[0] && (await bringBack(deleted[0], before, turn))) deleted.shift();
    return deleted.length ? undefined : back;
  };
  remember({ at, text, takeBack });
}

const sayOnAir = (key: string) =>
  say({ text: `${titleIn(desk.get(), key)} is on air: take it out first`, isTrue: (air) => air.has(key) });

async function bringBack(row: Row, before: readonly Row[], turn: number | null): Promise<boolean> {
  const followers = before.slice(before.indexOf(row) + 1).map(({ id }) => idNow(id));
  const targetId = followers.find((id) => rowIn(desk.get(), String(id)));
  const insertAt = targetId && { targetId, position: 'before' };
  const selectRow = selectOnceDone();
  const answer = await change('The row did not come back', 'add', { ...contentOf(row), insertAt }, turn);
  if (!answer) return false;
  const { id } = answer.item as Row;
  // Must come before `rejoin`, which asks `idNow` for the row's present id.
  renew(row.id, id);
  if (row.bucketId) await rejoin(row, row.bucketId, turn);
  selectRow(String(id));
  return true;
}

/** Puts a row back to its old place on a timeline. When that has passed it by now, it must not go on air by this. */
export async function rejoin(row: Row, bucketId: string, turn: number | null): Promise<unknown> {
  const failure = 'The row did not rejoin its group';
  const { startOffset = 0, bucketName, bucketDuration } = row;
  const id = idNow(row.id);
  const run = desk.get().runs[bucketId];
  // Past means played in this run already, or due now or earlier: a start at 10 s when the clock
  // shows 12 s.
  const isPast = run && (run.played.includes(keyOf(row)) || startTime(row, run) <= steady());
  // The run has to leave the row out before it joins. If that fails, the row stays outside the
  // group.
  if (isPast && !(await attempt(failure, () => leaveOut(bucketId, run, String(id))))) return undefined;
  return change(failure, 'update', { id, bucketId, startOffset, bucketName, bucketDuration }, turn);
}
