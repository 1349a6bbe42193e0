import { groupKey, keyOf, type Row } from '../../model/rundown.ts';
import { linesIn, rowIn, rowsInOrder } from '../../model/scene.ts';
import { aim, atHand } from '../air/aim.ts';
import { desk } from '../desk.ts';

/** What was selected last because the server had done something. */
let outcome: string | null = null;

export function select(key: string | null): void {
  desk.set({ fresh: null });
  follow(key);
}

/** What somebody has just added stays in the form. Whoever looks at a graphic on air, or takes it out, prepares nothing. */
function follow(key: string | null, picked = !atHand().air.has(key ?? '')): void {
  const { started } = desk.get();
  const isAgain = started !== null && key === groupKey(started);
  desk.set({ selected: key, picked, marked: [], ...(isAgain && { started: null }) });
  aim();
}

/** A window that aims at nothing begins where the show stands, as soon as it knows that, or else at the top. */
export function selectFirst(): void {
  const { rows, selected, air, latest, isAware } = desk.get();
  const isThere = (key: string | null) => linesIn(rows).some((line) => line.key === key) || air.has(key ?? '');
  if (!isAware || !rows[0] || isThere(selected)) return;
  outcome = isThere(latest) ? latest : keyOf(rows[0]);
  follow(outcome, outcome !== latest);
}

/** Somebody types into the form. */
const isFieldInHand = () => document.querySelector('.form :is(input, textarea, select):focus') !== null;

/**
 * Selects what the server is about to make, unless somebody has chosen other rows or a field by then: his next key is
 * for them.
 */
export function selectOnceDone(): (key: string | null) => void {
  const before = desk.get();
  return (key) => {
    const { selected, marked, fresh } = desk.get();
    const isSame = selected === before.selected || selected === outcome;
    const isElsewhere = fresh === null && isFieldInHand();
    if (!isSame || isElsewhere || (marked.length && marked !== before.marked)) return;
    outcome = key;
    follow(key);
  };
}

/** Marks every row between the selected one and this one. */
export function markTo(key: string): void {
  const order = rowsInOrder(desk.get().rows).map(keyOf);
  const [from, to] = [order.indexOf(desk.get().selected ?? ''), order.indexOf(key)];
  if (from < 0 || to < 0) select(key);
  else desk.set({ marked: order.slice(Math.min(from, to), Math.max(from, to) + 1) });
}

/** Where the selected line stood last: a colleague may delete it, and the next key goes on from there. */
let place = 0;

export function followSelected(): void {
  let { rows, selected } = desk.get();
  desk.subscribe(() => {
    const now = desk.get();
    if (now.rows === rows && now.selected === selected) return;
    ({ rows, selected } = now);
    const at = linesIn(rows).findIndex(({ key }) => key === selected);
    if (at >= 0) place = at;
  });
}

export function selectBy(by: -1 | 1, extend: boolean): void {
  const { rows, selected, marked } = desk.get();
  const keys = linesIn(rows).map(({ key }) => key);
  if (extend) {
    const edge = marked.length ? (marked[0] === selected ? marked.at(-1)! : marked[0]!) : (selected ?? '');
    const order = rowsInOrder(rows).map(keyOf);
    const next = order[order.indexOf(edge) + by];
    if (next) markTo(next);
    return;
  }
  const next = neighbourOf(selected, keys, by);
  if (next) select(next);
}

function neighbourOf(selected: string | null, keys: readonly string[], by: -1 | 1): string | undefined {
  if (selected === null) return keys.at(by > 0 ? 0 : -1);
  const at = keys.indexOf(selected);
  if (at >= 0) return keys[at + by];
  const beside = by > 0 ? place : place - 1;
  return keys[Math.max(0, Math.min(beside, keys.length - 1))];
}

export function selectedRows(): Row[] {
  const { rows, selected, marked } = desk.get();
  if (marked.length) return rowsInOrder(rows).filter((row) => marked.includes(keyOf(row)));
  const row = rowIn({ rows }, selected);
  return row ? [row] : selectedGroupRows();
}

function selectedGroupRows(): Row[] {
  const { rows, selected } = desk.get();
  return rows.filter((row) => row.bucketId && groupKey(row.bucketId) === selected);
}
