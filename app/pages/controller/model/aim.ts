import { changesOf } from './command.ts';
import { hindranceOf } from './hindrance.ts';
import { type Group, groupKey, keyOf, type Row, typeOf } from './rundown.ts';
import { type Aim, linesIn, rowIn, rowsInOrder, type Scene } from './scene.ts';

export const NO_AIM: Aim = { out: null, next: null, send: null, at: 0 };

export const aimAt = (scene: Scene, now: number): Aim => ({
  out: leavingNext(scene),
  next: nextOf(scene),
  send: unsentRow(scene),
  at: now,
});

/** The selected graphic, unless only the one that was put on air here last is there. */
function leavingNext(scene: Scene): string | null {
  const { selected, current, air, aim } = scene;
  const row = rowIn(scene, selected);
  // A cut is a moment: what was to leave before it still is.
  if (row && typeOf(row) === 'cut') return [current, aim.out].find((key) => key !== null && air.has(key)) ?? null;
  const isSelectedOn = selected !== null && air.has(selected);
  return current && air.has(current) && !isSelectedOn ? current : selected;
}

export function selectedGroup({ rows, selected }: Scene): Group | undefined {
  const line = linesIn(rows).find(({ key }) => key === selected);
  return line?.kind === 'group' ? line.group : undefined;
}

/** Whether a row could go on air now. */
export const isReady = (row: Row, scene: Scene) => !scene.air.has(keyOf(row)) && !hindranceOf(row, scene);

/** The row below what was played last, or else below the selected one; or a row or group picked since: it is prepared. */
function nextOf(scene: Scene): string | null {
  const { rows, air, selected, picked } = scene;
  const selectedRow = rowIn(scene, selected);
  if (picked && air.size && selectedRow && isReady(selectedRow, scene)) return selected;
  const group = selectedGroup(scene);
  if (picked && group) return firstReady(scene, rowsInOrder(rows).indexOf(group.rows[0]!));
  const isAtNote = picked && selectedRow && typeOf(selectedRow) === 'note';
  return firstReady(scene, behind(scene, isAtNote ? selected : (lastPlayed(scene) ?? selected)));
}

/** A row or a group that the show goes on from. A graphic on air that is merely looked at says nothing about that. */
function lastPlayed(scene: Scene): string | null {
  const { rows, air, runs, selected, current, started } = scene;
  const isLookedAt = selected !== null && air.has(selected);
  if (started !== null && rows.some(({ bucketId }) => bucketId === started))
    return isLookedAt || started in runs || selected === groupKey(started) ? groupKey(started) : null;
  return rowIn(scene, current) && (isLookedAt || air.has(current!)) ? current : null;
}

/** Where the rundown goes on below a row, or below all rows of a group: those come by themselves. */
const behind = ({ rows }: Scene, key: string | null) =>
  1 + rowsInOrder(rows).findLastIndex((row) => keyOf(row) === key || (row.bucketId && groupKey(row.bucketId) === key));

/** When a row last came on air, or was carried out. */
export const cameAt = ({ ended, desktop }: Pick<Scene, 'ended' | 'desktop'>, key: string) =>
  Math.max(ended[key]?.since ?? 0, desktop?.outcomes[key]?.at ?? 0);

function firstReady(scene: Scene, from: number, notSince = Number.POSITIVE_INFINITY): string | null {
  const isPast = ({ bucketId, id }: Row) => bucketId !== null && scene.runs[bucketId]?.played.includes(String(id));
  const next = rowsInOrder(scene.rows)
    .slice(from)
    .find((row) => isReady(row, scene) && !isPast(row) && cameAt(scene, keyOf(row)) <= notSince);
  return next ? keyOf(next) : null;
}

const hasChanges = (row: Row, { templates, air, look }: Scene) =>
  changesOf(row, templates.get(row.template), air.get(keyOf(row)), look).length > 0;

/** The selected row when something of it waits to be sent, else the first that has such. */
export function unsentRow(scene: Scene): string | null {
  const selectedRow = rowIn(scene, scene.selected);
  const row = [...(selectedRow ? [selectedRow] : []), ...scene.rows].find((each) => hasChanges(each, scene));
  return row ? keyOf(row) : null;
}

/** The same aim after its target was lost: the key is pressed once for this, and touches nothing. */
export function aimedAnew(scene: Scene, key: 'out' | 'next' | 'send', now: number): Aim {
  const { aim, air } = scene;
  if (key === 'out') return { ...aim, out: [...air.keys()].at(-1) ?? null };
  if (key === 'send') return { ...aim, send: unsentRow(scene) };
  const lost = rowIn(scene, aim.next);
  // Who had his turn since the key was aimed doesn't come again.
  const next = lost ? firstReady(scene, behind(scene, aim.next), aim.at) : nextOf(scene);
  return { ...aim, next, at: now };
}
