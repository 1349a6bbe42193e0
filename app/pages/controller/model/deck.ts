import { outputsOf } from './air.ts';
import { changesOf } from './command.ts';
import { coveredBy } from './covering.ts';
import { type Group, keyOf, NOTE, type Row } from './rundown.ts';
import { linesIn, rowIn, rowsInOrder, type Scene, titleIn } from './scene.ts';
import { faultOf, missingIn, nameOf } from './templates.ts';

/** What one key of the bottom row would do to the air. */
export interface Act {
  in?: string;
  out?: readonly string[];
  /** Start or stop the timeline of a group. */
  start?: string;
  stop?: string;
  send?: string;
  clear?: true;
}

export interface KeyCap {
  /** `go`: the likely next step; `due`: something waits to be sent. */
  state: 'off' | 'on' | 'go' | 'due';
  /** In the operator's words, before the key is pressed. */
  says: string;
  act?: Act;
}

export interface Deck {
  in: KeyCap;
  out: KeyCap;
  next: KeyCap;
  send: KeyCap;
  clear: KeyCap;
  /** The row that "Next" would play. */
  nextKey: string | null;
}

const off = (says: string): KeyCap => ({ state: 'off', says });

export function deckOf(scene: Scene): Deck {
  const group = selectedGroup(scene);
  const nextKey = nextOf(scene);
  const first = group ? groupIn(scene, group) : rowInKey(scene);
  const next = nextKeyCap(scene, nextKey);
  return {
    in: first,
    out: group ? groupOut(scene, group) : outKey(scene),
    next: first.state !== 'go' && next.state === 'on' ? { ...next, state: 'go' } : next,
    send: sendKey(scene),
    clear: clearKey(scene),
    nextKey,
  };
}

function selectedGroup({ rows, selected }: Scene): Group | undefined {
  const line = linesIn(rows).find(({ key }) => key === selected);
  return line?.kind === 'group' ? line.group : undefined;
}

function rowInKey(scene: Scene): KeyCap {
  const { selected, air, templates } = scene;
  const row = rowIn(scene, selected);
  if (selected && air.has(selected)) return off(`Already on air: ${titleIn(scene, selected)}`);
  if (!row) return off(scene.rows.length ? 'Select a row' : 'Add a graphic first');
  const name = titleIn(scene, keyOf(row));
  if (row.template === NOTE) return off('A note has no graphic');
  const fault = faultOf(row, templates.get(row.template));
  if (fault) return off(`${name}: ${fault.toLowerCase()}`);
  const missing = missingIn(row, templates.get(row.template));
  if (missing) return off(`No ${missing.label.toLowerCase()} yet: ${nameOf(row, templates.get(row.template))}`);
  const says = `${name} on ${outputsOf(row.renderTarget).join(' and ')}`;
  const covered = coveredBy(row, scene);
  if (covered) return { state: 'on', says: `${says}, over ${titleIn(scene, covered)}`, act: { in: keyOf(row) } };
  return { state: 'go', says, act: { in: keyOf(row) } };
}

function groupIn({ runs }: Scene, group: Group): KeyCap {
  const name = group.name || 'Group';
  if (runs[group.id]) return off(`${name} is running`);
  return { state: 'go', says: `Start ${name}`, act: { start: group.id } };
}

function groupOut(scene: Scene, group: Group): KeyCap {
  const out = group.rows.map(keyOf).filter((key) => scene.air.has(key));
  if (!out.length && !scene.runs[group.id]) return off(`${group.name || 'Group'} is not on air`);
  return { state: 'on', says: `Stop ${group.name || 'group'}`, act: { stop: group.id, out } };
}

/** The selected graphic when it is on air, else the one that was put on air last. */
function onAirNow({ selected, current, air }: Scene): string | null {
  if (selected && air.has(selected)) return selected;
  return current && air.has(current) ? current : null;
}

function outKey(scene: Scene): KeyCap {
  const key = onAirNow(scene);
  if (key) return { state: 'on', says: titleIn(scene, key), act: { out: [key] } };
  return off(scene.air.size ? 'Select what goes out' : 'Nothing on air');
}

/** The row below what is on air (or selected); or the one that was picked since, which is then prepared. */
function nextOf(scene: Scene): string | null {
  const { rows, air, selected, picked, templates, runs } = scene;
  const isPast = (row: Row) => row.bucketId !== null && runs[row.bucketId]?.played.includes(keyOf(row));
  const ready = (row: Row) => {
    const template = templates.get(row.template);
    return row.template !== NOTE && !air.has(keyOf(row)) && !faultOf(row, template) && !missingIn(row, template);
  };
  const onAir = onAirNow(scene);
  const selectedRow = rowIn(scene, selected);
  if (picked && onAir && selectedRow && ready(selectedRow)) return selected;
  const order = rowsInOrder(rows);
  const group = selectedGroup(scene);
  const from = group ? order.indexOf(group.rows[0]!) : order.findIndex((row) => keyOf(row) === (onAir ?? selected)) + 1;
  const next = order.slice(from).find((row) => ready(row) && !isPast(row));
  return next ? keyOf(next) : null;
}

function nextKeyCap(scene: Scene, key: string | null): KeyCap {
  if (!key) return off(scene.rows.length ? 'End of the rundown' : 'Nothing to play');
  const leaving = onAirNow(scene);
  const says = leaving ? `${titleIn(scene, key)} now, ${titleIn(scene, leaving)} out` : titleIn(scene, key);
  return { state: 'on', says, act: { in: key, out: leaving ? [leaving] : [] } };
}

function sendKey(scene: Scene): KeyCap {
  const { rows, selected, air, templates, look } = scene;
  const unsent = (row: Row) => changesOf(row, templates.get(row.template), air.get(keyOf(row)), look);
  const selectedRow = rowIn(scene, selected);
  const row = selectedRow && unsent(selectedRow).length ? selectedRow : rows.find((each) => unsent(each).length);
  if (!row) return off(air.size ? 'The air is up to date' : 'Nothing on air');
  const changes = unsent(row);
  const what = changes.length > 2 ? `${changes.length} changes` : changes.map(({ label }) => label).join(' and ');
  return { state: 'due', says: `${what} of ${titleIn(scene, keyOf(row))}`, act: { send: keyOf(row) } };
}

function clearKey({ air, runs }: Scene): KeyCap {
  if (!air.size && !Object.keys(runs).length) return off('Nothing on air');
  return { state: 'on', says: `Hold: ${air.size} ${air.size === 1 ? 'goes' : 'go'} out`, act: { clear: true } };
}
