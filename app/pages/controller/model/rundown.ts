import type { RenderTarget } from '../../../shared/protocol.ts';
import { CLIP_TEMPLATE, INFO_TEMPLATE } from '../../../shared/rundown.ts';

/** One row as the server gives it; its field values and everything else of its data stand beside the keys below. */
export interface Row {
  [key: string]: unknown;
  id: number;
  template: string;
  placement: string;
  renderTarget: RenderTarget;
  /** Seconds on air; 0: until taken out. */
  duration: number | null;
  fields: string;
  bucketId: string | null;
}

/** Rows that play on one timeline. */
export interface Group {
  id: string;
  name: string;
  collapsed: boolean;
  /** Seconds of the whole timeline. */
  length: number;
  rows: Row[];
}

export type Line =
  | { kind: 'group'; key: string; group: Group }
  | { kind: 'row'; key: string; row: Row; number: number; group?: Group; last?: boolean };

export type RowType = 'note' | 'page' | 'cut' | 'clip' | 'graphic';
const ACTIONS = new Map<unknown, RowType>([
  ['web', 'page'],
  ['switcher', 'cut'],
]);

/** What a row is. One that is to do what nobody here knows is shown, and never played. */
export function typeOf({ template, action }: Row): RowType {
  if (template === CLIP_TEMPLATE) return 'clip';
  return template === INFO_TEMPLATE ? (ACTIONS.get(action) ?? 'note') : 'graphic';
}

/** Only the desktop can do what it says. */
export const needsDesktop = (row: Row) => ['page', 'cut'].includes(typeOf(row));

export const keyOf = (row: Row) => String(row.id);
/** What makes another row like this one, which stands by itself. */
export function contentOf({ id, itemId, position, bucketId, ...content }: Row): Record<string, unknown> {
  return content;
}
export const groupKey = (id: string) => `group:${id}`;

const number = (value: unknown) => (Number.isFinite(Number(value)) ? Math.max(0, Number(value)) : 0);
export const startOf = (row: Row) => number(row.startOffset);
export const lengthOf = (row: Row) => number(row.duration);

/** The rundown as it is shown: a group stands where its first row stands, and rows are counted in that order. */
export function linesOf(rows: Row[]): Line[] {
  const lines: Line[] = [];
  const placed = new Set<string>();
  let count = 0;
  for (const row of rows) {
    if (!row.bucketId) {
      lines.push({ kind: 'row', key: keyOf(row), row, number: ++count });
      continue;
    }
    if (placed.has(row.bucketId)) continue;
    placed.add(row.bucketId);
    const group = groupOf(rows, row.bucketId);
    lines.push({ kind: 'group', key: groupKey(group.id), group });
    for (const member of group.rows) {
      count++;
      if (group.collapsed) continue;
      const last = member === group.rows.at(-1);
      lines.push({ kind: 'row', key: keyOf(member), row: member, number: count, group, last });
    }
  }
  return lines;
}

export function groupOf(rows: Row[], id: string): Group {
  const members = rows.filter((row) => row.bucketId === id);
  const first = members[0];
  const end = Math.max(1, ...members.map((row) => startOf(row) + lengthOf(row)));
  return {
    id,
    name: typeof first?.bucketName === 'string' ? first.bucketName : '',
    collapsed: first?.bucketCollapsed === true,
    length: Math.max(end, number(first?.bucketDuration)),
    rows: members,
  };
}

/** Row ids in the order shown, after `moved` was put before `target` (or at the end). */
export function orderAfterMove(rows: Row[], moved: ReadonlySet<number>, target: number | null): number[] {
  const rest = rows.map((row) => row.id).filter((id) => !moved.has(id));
  const at = target === null ? rest.length : rest.indexOf(target);
  const inOrder = rows.map((row) => row.id).filter((id) => moved.has(id));
  return rest.toSpliced(at < 0 ? rest.length : at, 0, ...inOrder);
}

/** Row ids after `moved` went back, each below the row that it followed `before`, as far as that is still there. */
export function orderAfterReturn(rows: Row[], moved: ReadonlySet<number>, before: readonly number[]): number[] {
  const order = rows.map((row) => row.id).filter((id) => !moved.has(id));
  for (const [at, id] of before.entries()) {
    if (!moved.has(id)) continue;
    const above = before.slice(0, at).findLast((other) => order.includes(other));
    order.splice(above === undefined ? 0 : order.indexOf(above) + 1, 0, id);
  }
  return order;
}

/**
 * Row ids after `moved` went one line up or down: past a group as a whole, and within their own group if they are part
 * of one. Null when there is no way.
 */
export function orderAfterStep(order: Row[], moved: Row[], by: -1 | 1): number[] | null {
  const [first, last] = [moved[0], moved.at(-1)];
  const neighbour = by < 0 ? order[order.indexOf(first!) - 1] : order[order.indexOf(last!) + 1];
  if (!first || !neighbour) return null;
  const members = (row: Row) => order.filter(({ bucketId }) => bucketId !== null && bucketId === row.bucketId);
  const own = first.bucketId === neighbour.bucketId;
  if (!own && first.bucketId && members(first).length !== moved.length) return null;
  const passed = own || !neighbour.bucketId ? [neighbour] : members(neighbour);
  const target = by < 0 ? passed[0] : order[order.indexOf(passed.at(-1)!) + 1];
  return orderAfterMove(order, new Set(moved.map(({ id }) => id)), target?.id ?? null);
}
