import { type OnAir, outputsOf } from '../../../shared/air.ts';
import { changesOf } from './command.ts';
import { beneath, inPlaceOf, type Leaving, neighboursOf } from './places.ts';
import { type Group, keyOf, NOTE, type Row } from './rundown.ts';
import { linesIn, numberIn, rowIn, rowsInOrder, type Scene, testPicturesIn, titleIn } from './scene.ts';
import { faultOf, missingIn, nameOf } from './templates.ts';

/** What one key of the bottom row would do to the air. */
export interface Act {
  in?: string;
  out?: readonly Leaving[];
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
  const nextKey = nextOf(scene);
  if (!scene.contact) {
    const none = off('No contact');
    return { in: none, out: none, next: none, send: none, clear: none, nextKey };
  }
  const group = selectedGroup(scene);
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
  const fault = faultOf(row, scene);
  if (fault) return off(`${name}: ${fault.toLowerCase()}`);
  const missing = missingIn(row, templates.get(row.template));
  if (missing) return off(`No ${missing.label.toLowerCase()} yet: ${nameOf(row, templates.get(row.template))}`);
  const act = playing(row, scene);
  return { state: 'go', says: saying(row, act.out, scene), act };
}

/** What it means to play a row: whatever stands in its place makes room. */
export const playing = (row: Row, scene: Scene) => ({ in: keyOf(row), out: inPlaceOf(row, scene) });

/** All that comes and goes, by row numbers: short enough to be read in full. */
function saying(row: Row, out: readonly Leaving[], scene: Scene): string {
  const under = beneath(row, scene).filter(({ key }) => !out.some((leaving) => leaving.key === key));
  if (!out.length && !under.length)
    return `${shortened(titleIn(scene, keyOf(row)))} on ${outputsOf(row.renderTarget).join(' and ')}`;
  const covered = under.map(({ key }) => numberIn(scene, key));
  const comes = `${numberIn(scene, keyOf(row))} in${under.length ? ` over ${listed(covered)}` : ''}`;
  const goes = out.map(({ key, outputs }) => {
    const isPart = outputs.length < scene.air.get(key)!.outputs.length;
    return isPart ? `${numberIn(scene, key)} on ${outputs}` : numberIn(scene, key);
  });
  return out.length ? `${comes}, ${listed(goes)} out` : comes;
}

/** As much of a long title as a key has room for, so that the outputs behind it are read as well. */
function shortened(title: string): string {
  const letters = [...title];
  return letters.length > 32 ? `${letters.slice(0, 30).join('').trimEnd()}…` : title;
}

const listed = (names: string[]) => names.join(', ').replace(/, (?!.*, )/, ' and ');

function groupIn({ runs }: Scene, group: Group): KeyCap {
  const name = group.name || 'Group';
  if (runs[group.id]) return off(`${name} is running`);
  return { state: 'go', says: `Start ${name}`, act: { start: group.id } };
}

function groupOut(scene: Scene, group: Group): KeyCap {
  const out = group.rows.flatMap((row) => leaving(scene, keyOf(row)));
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
  if (key) return { state: 'on', says: titleIn(scene, key), act: { out: leaving(scene, key) } };
  return off(scene.air.size ? 'Select what goes out' : 'Nothing on air');
}

/** The row below the one that was played last, or else below the selected one; or a row picked since: it is prepared. */
function nextOf(scene: Scene): string | null {
  const { rows, air, selected, current, picked, templates, runs } = scene;
  const isPast = (row: Row) => row.bucketId !== null && runs[row.bucketId]?.played.includes(keyOf(row));
  const ready = (row: Row) => {
    if (row.template === NOTE || air.has(keyOf(row))) return false;
    return !faultOf(row, scene) && !missingIn(row, templates.get(row.template));
  };
  const selectedRow = rowIn(scene, selected);
  if (picked && air.size && selectedRow && ready(selectedRow)) return selected;
  const order = rowsInOrder(rows);
  const group = selectedGroup(scene);
  // A graphic on air that is merely looked at says nothing about what comes next.
  const isLast = rowIn(scene, current) && (air.has(current!) || (selected && air.has(selected)));
  const isAtNote = picked && selectedRow?.template === NOTE;
  const last = isLast && !isAtNote ? current : selected;
  const from = group ? order.indexOf(group.rows[0]!) : order.findIndex((row) => keyOf(row) === last) + 1;
  const next = order.slice(from).find((row) => ready(row) && !isPast(row));
  return next ? keyOf(next) : null;
}

/** The last graphic makes room for the next one on the same output, unless it has no length: that waits for its own key. */
function nextKeyCap(scene: Scene, key: string | null): KeyCap {
  const row = rowIn(scene, key);
  if (!row) return off(scene.rows.length ? 'End of the rundown' : 'Nothing to play');
  const { current, air } = scene;
  const inPlace = inPlaceOf(row, scene);
  const isPassing = ({ key, item }: { key: string; item: OnAir }) =>
    key === current && item.command.hold && !inPlace.some((other) => other.key === key);
  const out = [...neighboursOf(row, air).filter(isPassing), ...inPlace];
  return { state: 'on', says: saying(row, out, scene), act: { in: keyOf(row), out } };
}

/** A graphic that goes out wherever it is. */
function leaving({ air }: Scene, key: string): Leaving[] {
  const item = air.get(key);
  return item ? [{ key, outputs: item.outputs }] : [];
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

function clearKey(scene: Scene): KeyCap {
  const { air, runs, music } = scene;
  const tracks = new Set(Object.values(music));
  const count = air.size + testPicturesIn(scene).length + tracks.size;
  const isRunning = Object.keys(runs).length > 0;
  if (!count && !isRunning) return off('Nothing on air');
  const says = count ? `Hold: ${count} ${count === 1 ? 'goes' : 'go'} out` : 'Hold: the timeline stops';
  return { state: 'on', says, act: { clear: true } };
}
