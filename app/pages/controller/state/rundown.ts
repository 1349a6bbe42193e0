/*
 * Keeps the desk's rows in step with the server, which owns the rundown. Adding, moving, grouping
 * and deleting go through `change`, which posts the request and hands the playlist in the answer
 * to `receive`. Typed content takes another path: `edit` puts it on the desk at once and into
 * `edits`, and `flushEdits` posts it after a pause. Until the server confirms it, `receive` lays
 * it over each playlist that comes in. `change` flushes the waiting edits first, so an action
 * follows the words typed before it.
 */
import { get, post } from '../../shared/api.ts';
import { groupKey, keyOf, NOTE, orderAfterMove, orderAfterStep, type Row } from '../model/rundown.ts';
import { rowIn, rowsInOrder, titleIn } from '../model/scene.ts';
import { initialValues, type Template } from '../model/templates.ts';
import { attempt, desk, note } from './desk.ts';
import { saveSoon } from './files.ts';
import { setAlarm } from './playout.ts';
import { select, selectedRows } from './selection.ts';

interface Answer {
  playlist: Row[];
}

export async function loadRundown(): Promise<void> {
  const rows = await attempt('The rundown could not be read', () => get<Row[]>('/api/playlist'));
  if (rows) receive(rows);
}

/** Edits that the server has not confirmed yet, by row; they lie over whatever it sends. */
const edits = new Map<number, Record<string, unknown>>();

/** The rundown as the server has it. Rows that did not change stay the same objects, so only changed ones are drawn. */
export function receive(rows: Row[]): void {
  const before = new Map(desk.get().rows.map((row) => [row.id, row]));
  // `data` is left out before the comparison, so a row that differs in nothing else keeps its old
  // object.
  const next = rows.map(({ data: _, ...row }) => {
    const now = { ...row, ...edits.get(row.id) } as Row;
    const old = before.get(row.id);
    return old && same(old, now) ? old : now;
  });
  desk.set({ rows: next, loaded: true });
  setAlarm();
}

/**
 * Every answer is parsed into new objects, so nested values are compared by their JSON. The same
 * fields in another order count as a change, which costs one more drawing and no more. The count
 * of keys comes first because the loop below would not notice a field that `b` has lost.
 */
function same(a: Row, b: Row): boolean {
  const keys = Object.keys(b);
  if (keys.length !== Object.keys(a).length) return false;
  return keys.every((key) => a[key] === b[key] || JSON.stringify(a[key]) === JSON.stringify(b[key]));
}

async function change(
  what: string,
  path: string,
  body: object,
): Promise<(Answer & Record<string, unknown>) | undefined> {
  // The words typed last are sent before the action that may build on them, such as a copy of the
  // row. A store that fails does not hold the action up: its patch waits in `edits` for the next
  // try.
  await flushEdits();
  const answer = await attempt(what, () => post<Answer & Record<string, unknown>>(`/api/playlist/${path}`, body));
  if (!answer) return undefined;
  receive(answer.playlist);
  saveSoon();
  return answer;
}

// ---- one row's content

/** Shown at once, stored a moment later; nothing reaches the air before it is sent. */
export function edit(id: number, patch: Record<string, unknown>): void {
  if (!rowIn(desk.get(), String(id))) return;
  // Patches for one row add up: f0 and then f1 typed within 300 ms leave in one request, and a
  // later value of the same field replaces the earlier one. A new object is made each time,
  // because `store` may still be comparing with the one it sent.
  edits.set(id, { ...edits.get(id), ...patch });
  desk.set({ rows: desk.get().rows.map((row) => (row.id === id ? { ...row, ...patch } : row)) });
  setAlarm();
  clearTimeout(flushTimer);
  flushTimer = setTimeout(flushEdits, 300);
}

let flushTimer: ReturnType<typeof setTimeout> | undefined;

export async function flushEdits(): Promise<void> {
  clearTimeout(flushTimer);
  // A copy, since `store` takes entries out of the map while the others are still on their way.
  const waiting = [...edits];
  if (!waiting.length) return;
  await Promise.all(waiting.map(([id, patch]) => store(id, patch)));
  saveSoon();
  tellOthersSoon();
}

async function store(id: number, patch: Record<string, unknown>): Promise<void> {
  const stored = await attempt('The change is not stored yet', () => post('/api/playlist/update', { id, ...patch }));
  if (!stored) {
    // The patch stays in `edits`, so it still covers what the server sends, and the whole flush
    // runs again after two seconds.
    flushTimer = setTimeout(flushEdits, 2000);
    return;
  }
  // Somebody may have typed on during the request. If “Ann” was sent and the field now holds
  // “Anna”, the two differ and “Anna” stays waiting; a field that still has the value sent is
  // done.
  const left = Object.entries(edits.get(id) ?? {}).filter(([key, value]) => patch[key] !== value);
  if (left.length) edits.set(id, Object.fromEntries(left));
  else edits.delete(id);
}

let tellTimer: ReturnType<typeof setTimeout> | undefined;

/** Other controllers are not told of a changed row. Releasing a group that doesn't exist changes nothing and tells them. */
function tellOthersSoon(): void {
  // Another flush within 700 ms starts the wait anew, so a burst of edits ends in one call.
  clearTimeout(tellTimer);
  tellTimer = setTimeout(
    () => attempt('Other controllers', () => post('/api/playlist/uncouple', { bucketId: 'none' })),
    700,
  );
}

// ---- rows and groups

export async function addGraphic(template: Template): Promise<void> {
  const { filename, fields, defaultPlacement, defaultDuration } = template;
  const row = {
    ...initialValues(template),
    template: filename,
    fields: fields.join(','),
    placement: defaultPlacement,
    duration: defaultDuration,
  };
  await add(row);
}

export const addNote = () => add({ template: NOTE, fields: 'f0', f0: '', duration: 0 });

async function add(row: Record<string, unknown>): Promise<void> {
  // A new row goes below the last selected one and onto its output. With nothing selected no place
  // is named and the output is 1.
  const after = selectedRows().at(-1);
  const insertAt = after && { targetId: after.id, position: 'after' };
  const answer = await change('The graphic was not added', 'add', {
    renderTarget: after?.renderTarget ?? 1,
    ...row,
    insertAt,
  });
  if (!answer) return;
  const { id } = answer.item as Row;
  desk.set({ fresh: id });
  select(String(id));
}

export async function duplicate(): Promise<void> {
  const source = rowIn(desk.get(), desk.get().selected);
  if (!source) return;
  const answer = await change('The row was not copied', 'duplicate', { sourceId: source.id, insertAfterId: source.id });
  if (answer) select(String((answer.item as Row).id));
}

/** Rows on air stay: a graphic must not lose its row while it is on the screen. */
export async function removeSelected(): Promise<void> {
  const { air } = desk.get();
  const rows = selectedRows();
  const leaving = rows.filter((row) => !air.has(keyOf(row)));
  // Only when nothing can be deleted does the operator hear about rows on air. In a mixed
  // selection the others go and these stay without a word.
  if (!leaving.length) {
    if (rows.length) note(`${titleIn(desk.get(), keyOf(rows[0]!))} is on air: take it out first`);
    return;
  }
  const order = rowsInOrder(desk.get().rows);
  // The selection moves to the row below the deleted ones, or else to the one above them. Of a, b,
  // c, d, deleting b and c selects d, while deleting c and d selects b. It has to be found before
  // the requests, as the rows are gone afterwards.
  const neighbour = order.slice(order.indexOf(leaving.at(-1)!) + 1)[0] ?? order[order.indexOf(leaving[0]!) - 1];
  const text =
    leaving.length === 1 ? `${titleIn(desk.get(), keyOf(leaving[0]!))} deleted` : `${leaving.length} rows deleted`;
  const before = desk.get().rows;
  for (const row of leaving) await change('The row was not deleted', 'delete', { id: row.id });
  select(neighbour ? keyOf(neighbour) : null);
  note(text, { label: 'Undo', run: () => bringBack(leaving, before) });
}

async function bringBack(rows: Row[], before: Row[]): Promise<void> {
  for (const row of rows) {
    // The place is found by the first old follower that is still there. With 1, 2, 3, 4 and the
    // middle two deleted, 2 goes before 4 because 3 is missing; then 3 goes before 4 as well, and
    // the old order is back.
    const follower = before.slice(before.indexOf(row) + 1).find(({ id }) => rowIn(desk.get(), String(id)));
    const { id: _, itemId: __, position: ___, bucketId, ...content } = row;
    const insertAt = follower && { targetId: follower.id, position: 'before' };
    const answer = await change('The row did not come back', 'add', { ...content, insertAt });
    // The first failure ends it with the notice still standing, since only the last line takes
    // that away.
    if (!answer) return;
    const { id } = answer.item as Row;
    // Joining a group lays the row out anew; it takes its old place on the timeline.
    if (bucketId)
      await change('The row did not rejoin its group', 'update', { id, bucketId, startOffset: row.startOffset ?? 0 });
    select(String(id));
  }
  desk.set({ notice: null });
}

export const moveBefore = (rows: readonly Row[], target: number | null) =>
  change('The rows were not moved', 'reorder', {
    order: orderAfterMove(rowsInOrder(desk.get().rows), new Set(rows.map(({ id }) => id)), target),
  });

export function moveSelected(by: -1 | 1): void {
  const order = orderAfterStep(rowsInOrder(desk.get().rows), selectedRows(), by);
  if (order) void change('The rows were not moved', 'reorder', { order });
}

/** A row dropped between the rows of a group joins it; one dropped anywhere else stands by itself. */
export async function dropRow(draggedKey: string, targetKey: string, side: 'before' | 'after'): Promise<void> {
  const { rows, marked } = desk.get();
  // Dragging one of the marked rows takes the whole selection along; any other row moves alone.
  const dragged = marked.includes(draggedKey) ? selectedRows() : rows.filter((row) => keyOf(row) === draggedKey);
  const order = rowsInOrder(rows);
  // A group's heading stands for the first row of that group.
  const target = order.find(
    (row) => keyOf(row) === targetKey || (row.bucketId && groupKey(row.bucketId) === targetKey),
  );
  if (!target || !dragged.length || dragged.includes(target)) return;
  // Either side of a grouped row is inside the group, and so is the place below its heading. Above
  // the heading is outside.
  const joins = target.bucketId && !(targetKey.startsWith('group:') && side === 'before') ? target.bucketId : null;
  for (const row of dragged) {
    // A row leaves its old group before it joins the next one or stands alone. Rows already in the
    // target group are not touched.
    if (row.bucketId && row.bucketId !== joins) await ungroup(row.bucketId, [row]);
  }
  const strangers = dragged.filter((row) => row.bucketId !== joins);
  if (joins && strangers.length)
    await change('The rows did not join', 'couple', { itemIds: strangers.map(({ id }) => id), bucketId: joins });
  // On a heading both sides lead to the place before the group's first row; whether the row joined
  // tells them apart. Below the last row there is no follower, hence the null.
  const follower = side === 'before' || targetKey.startsWith('group:') ? target : order[order.indexOf(target) + 1];
  await moveBefore(dragged, follower?.id ?? null);
}

export async function groupSelected(): Promise<void> {
  const rows = selectedRows();
  if (!rows.length) return;
  // The id is made here and not by the server, so the new group can be selected as soon as the
  // answer is in.
  const bucketId = `group-${Date.now().toString(36)}`;
  const answer = await change('The rows were not grouped', 'couple', { itemIds: rows.map(({ id }) => id), bucketId });
  if (answer) select(groupKey(bucketId));
}

/**
 * Without `rows` the request names the group alone; with them, only those rows are to leave it.
 */
export const ungroup = (bucketId: string, rows?: Row[]) =>
  change('The group was not released', 'uncouple', { bucketId, ...(rows && { itemIds: rows.map(({ id }) => id) }) });

export const nameGroup = (bucketId: string, name: string) =>
  change('The group was not named', 'bucket/meta', { bucketId, name });
export const foldGroup = (bucketId: string, collapsed: boolean) =>
  change('The group was not folded', 'bucket/meta', { bucketId, collapsed });
export const setGroupLength = (bucketId: string, duration: number) =>
  change('The length was not stored', 'bucket/duration', { bucketId, duration });
