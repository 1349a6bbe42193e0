/*
 * Adds, copies, moves and groups the rows of the rundown on the desk. The methods take the rows
 * they work on from the desk's selection, send their requests through `change`, and rows are
 * redrawn from what the server answers. Where several requests belong together, the turn is read
 * once at the start and handed to each, so they stay with one rundown even if another is opened
 * meanwhile. Additions queue on one road and wait for the first rundown. Copying leaves a step for
 * undo; moving, dropping and grouping run inside `arrange`.
 */
import type { MediaClip } from '../../../../shared/media.ts';
import { INFO_TEMPLATE } from '../../../../shared/rundown.ts';
import { inOrder } from '../../../shared/inOrder.ts';
import { lengthIn, lengths, measure, typeIn } from '../../../shared/media/lengths.ts';
import { foot } from '../../../shared/notices.ts';
import { rowOf, withLength } from '../../model/clip.ts';
import { type Cut, rowOfCut } from '../../model/cut.ts';
import { newPage } from '../../model/page.ts';
import { contentOf, groupKey, groupOf, keyOf, orderAfterMove, orderAfterStep, type Row } from '../../model/rundown.ts';
import { rowIn, rowsInOrder } from '../../model/scene.ts';
import { initialValues, type Template } from '../../model/templates.ts';
import { desk, forgetLoss, lose } from '../desk.ts';
import { arrange } from './arrangement.ts';
import { beginDraft, endDraft, refuseDraft, takeDraft } from './drafts.ts';
import { correct } from './edits.ts';
import { change, firstRundown, loadRundown } from './rows.ts';
import { selectedRows, selectOnceDone } from './selection.ts';
import { remember, stepping } from './undo.ts';

export async function addGraphic(template: Template): Promise<void> {
  const { filename, defaultPlacement, defaultDuration } = template;
  const values = initialValues(template);
  const row = {
    ...values,
    template: filename,
    fields: Object.keys(values).join(','),
    placement: defaultPlacement,
    duration: defaultDuration,
  };
  await add(row, true);
}

export const addNote = () => add({ template: INFO_TEMPLATE, fields: 'f0', f0: '', duration: 0 }, true);

export const addPage = () => add(newPage, true);
/**
 * A cut comes with its content, so no draft is opened for it.
 */
export const addCut = (cut: Cut) => add(rowOfCut(cut), false);

/** How long a file is may still have to be found out. */
export async function addClip(file: MediaClip): Promise<number | undefined> {
  // 0 stands for an image, undefined for a length nobody knows yet; the test below must tell them
  // apart, or images would be measured too.
  const length = file.type === 'image' ? 0 : lengthIn(lengths.get(), file);
  // Asked again after measuring, because the type may be known better by then.
  const type = () => typeIn(lengths.get(), file);
  const id = await add(rowOf({ ...file, type: type() }, length), false);
  if (id && length === undefined)
    void measure(file).then((seconds) => {
      // Measuring takes time: the row is looked up afresh, and one deleted meanwhile is left
      // alone.
      const row = rowIn(desk.get(), String(id));
      if (row) correct(id, { ...withLength(row, seconds), tricasterMediaType: type() });
    });
  return id;
}

/**
 * The clip is first added like any other and then moved, so if the move fails it still stands
 * where it was added.
 */
export async function dropClip(file: MediaClip, targetKey: string, side: 'before' | 'after'): Promise<void> {
  const id = await addClip(file);
  if (id) dropRow(String(id), targetKey, side);
}

const road = inOrder();

/** Who adds two, one soon after the other, finds them in this order. */
function add(row: Record<string, unknown>, isToFill: boolean): Promise<number | undefined> {
  // Selection and turn are noted at the call, not when the road is free, so a choice made while
  // waiting is respected.
  const selectRow = selectOnceDone();
  const draft = isToFill ? beginDraft({ renderTarget: outputsBeside(), ...row }) : null;
  const { turn } = desk.get();
  return road(async () => {
    await firstRundown;
    // The turn is null if the call came before the first rundown; then the one that has arrived is
    // meant.
    const rundown = turn ?? desk.get().turn;
    // Reads the selection only now. The addition before has already selected its row, so the next
    // goes below it: A, then B under A.
    const id = await addBelowSelected(row, rundown);
    if (id !== undefined) selectRow(String(id));
    if (draft && id !== undefined) endDraft(draft, id, rundown);
    if (draft && id === undefined) offerAgain(draft);
    return id;
  });
}

/** What was typed into it is lost until somebody does, whatever else is said meanwhile. */
function offerAgain(draft: Row): void {
  refuseDraft(draft);
  const lost = `draft ${draft.id}`;
  const run = () => {
    forgetLoss(lost);
    void add(contentOf(takeDraft(draft)), true);
  };
  // A notice already at the foot overrides this general text, as it may name the cause.
  const notice = { text: 'The graphic was not added', ...foot.get().notice };
  lose(lost, { ...notice, problem: true, action: { label: 'Add it again', run } });
}

/** A new row goes where the one above it goes. */
const outputsBeside = () => selectedRows().at(-1)?.renderTarget ?? 1;

/**
 * Returns undefined if the server refused. Otherwise the rundown is loaded again if the new row is
 * not on the desk yet, since the caller selects or moves it next.
 */
async function addBelowSelected(row: Record<string, unknown>, turn: number | null): Promise<number | undefined> {
  const after = selectedRows().at(-1);
  const insertAt = after && { targetId: after.id, position: 'after' };
  const asked = { renderTarget: outputsBeside(), ...row, insertAt };
  const answer = await change('The graphic was not added', 'add', asked, turn);
  if (!answer) return undefined;
  const { id } = answer.item as Row;
  // What others changed meanwhile came first, and may not have this row yet.
  if (turn === desk.get().turn && !rowIn(desk.get(), String(id))) await loadRundown();
  return id;
}

export const duplicate = (): Promise<void> => stepping(copySelected);

async function copySelected(at: number): Promise<void> {
  const { selected, turn } = desk.get();
  // `selectedRows` would fall back to the rows of a selected group; stopping here keeps a group
  // from being copied.
  if (!rowIn(desk.get(), selected)) return;
  const rows = selectedRows();
  const selectCopy = selectOnceDone();
  const copies: number[] = [];
  for (const row of rows) {
    // The first copy goes below the last selected row, each further one below the copy before: 1,
    // 2 become 1, 2, 8, 9.
    const id = await copyBelow(copies.at(-1) ?? rows.at(-1)!.id, row, turn);
    // Copies made before a failure stay, and can still be taken back.
    if (id === undefined) break;
    copies.push(id);
  }
  if (!copies.length) return;
  selectCopy(String(copies[0]));
  const copied = new Map(copies.map((id) => [id, wordsOf(id)]));
  remember({
    at,
    // A copy that was edited, deleted or put on air makes the step past, and undo passes over it.
    isPast: () => copies.some((id) => wordsOf(id) !== copied.get(id) || desk.get().air.has(String(id))),
    async takeBack() {
      // Each deleted copy leaves the list at once. After a failure nothing is returned, so the
      // step remains and a second try goes on with the rest.
      while (copies[0] && (await change('The copy is still there', 'delete', { id: copies[0] }, turn))) copies.shift();
      return copies.length ? undefined : copied.size > 1 ? 'The copies are gone again' : 'The copy is gone again';
    },
  });
}

async function copyBelow(above: number, row: Row, turn: number | null): Promise<number | undefined> {
  // On a running timeline a copy would be due at once: there it stands by itself, as a new row does.
  const isRunning = row.bucketId !== null && row.bucketId in desk.get().runs;
  const asNew = { ...contentOf(row), insertAt: { targetId: above, position: 'after' } };
  const asCopy = { sourceId: row.id, insertAfterId: above };
  const what = 'The row was not copied';
  const answer = await (isRunning ? change(what, 'add', asNew, turn) : change(what, 'duplicate', asCopy, turn));
  return (answer?.item as Row | undefined)?.id;
}

/** What a row says, wherever it stands and in whatever group it was. */
function wordsOf(id: number): string {
  const row = rowIn(desk.get(), String(id)) ?? {};
  return JSON.stringify(Object.entries(row).filter(([key]) => !/^(position|startOffset|bucket)/.test(key)));
}

export async function moveSelected(by: -1 | 1): Promise<void> {
  const rows = selectedRows();
  const order = orderAfterStep(rowsInOrder(desk.get().rows), rows, by);
  if (!order) return;
  await arrange(rows, () => change('The rows were not moved', 'reorder', { order }));
  desk.set({ moves: desk.get().moves + 1 });
}

/** A row dropped between the rows of a group joins it; one dropped anywhere else stands by itself. */
export function dropRow(draggedKey: string, targetKey: string, side: 'before' | 'after'): Promise<void> {
  const { rows, marked } = desk.get();
  // Dragging a marked row takes all marked ones along; an unmarked row goes alone.
  const dragged = marked.includes(draggedKey) ? selectedRows() : rows.filter((row) => keyOf(row) === draggedKey);
  return arrange(dragged, (turn) => putDown(dragged, targetKey, side, turn));
}

async function putDown(
  dragged: Row[],
  targetKey: string,
  side: 'before' | 'after',
  turn: number | null,
): Promise<void> {
  const order = rowsInOrder(desk.get().rows);
  // For a group's key this finds the first row of that group.
  const target = order.find(
    (row) => keyOf(row) === targetKey || (row.bucketId && groupKey(row.bucketId) === targetKey),
  );
  if (!target || !dragged.length || dragged.includes(target)) return;
  // Before a group's head means outside it, after the head means inside and on top. With rows 4
  // and 5 in the group, both put the row ahead of 4, but only the second joins.
  const joins = target.bucketId && !(targetKey.startsWith('group:') && side === 'before') ? target.bucketId : null;
  for (const row of dragged) {
    // Rows leave their old group before they join another or stand alone.
    if (row.bucketId && row.bucketId !== joins) await release(row.bucketId, turn, [row]);
  }
  const strangers = dragged.filter((row) => row.bucketId !== joins);
  const joining = { itemIds: strangers.map(({ id }) => id), bucketId: joins };
  if (joins && strangers.length) await change('The rows did not join', 'couple', joining, turn);
  // The row that will come after the dragged ones; none at the end of the rundown, hence null.
  const follower = side === 'before' || targetKey.startsWith('group:') ? target : order[order.indexOf(target) + 1];
  const moved = orderAfterMove(order, new Set(dragged.map(({ id }) => id)), follower?.id ?? null);
  await change('The rows were not moved', 'reorder', { order: moved }, turn);
}

export async function groupSelected(): Promise<void> {
  const rows = selectedRows();
  if (!rows.length) return;
  const bucketId = `group-${Date.now().toString(36)}`;
  const itemIds = rows.map(({ id }) => id);
  const selectGroup = selectOnceDone();
  await arrange(rows, async (turn) => {
    const answer = await change('The rows were not grouped', 'couple', { itemIds, bucketId }, turn);
    if (answer) selectGroup(groupKey(bucketId));
  });
}

export const ungroup = (bucketId: string) =>
  arrange(groupOf(desk.get().rows, bucketId).rows, (turn) => release(bucketId, turn));

function release(bucketId: string, turn: number | null, rows?: Row[]): Promise<unknown> {
  // Without rows the body names just the group, which is how `ungroup` releases it whole.
  const body = { bucketId, ...(rows && { itemIds: rows.map(({ id }) => id) }) };
  return change('The group was not released', 'uncouple', body, turn);
}

export const nameGroup = (bucketId: string, name: string) =>
  change('The group was not named', 'bucket/meta', { bucketId, name });
export const foldGroup = (bucketId: string, collapsed: boolean) =>
  change('The group was not folded', 'bucket/meta', { bucketId, collapsed });
export const setGroupLength = (bucketId: string, duration: number) =>
  change('The length was not stored', 'bucket/duration', { bucketId, duration });
