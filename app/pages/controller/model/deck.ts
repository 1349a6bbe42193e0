import { type OnAir, outputsOf } from '../../../shared/air.ts';
import { cameAt, selectedGroup, unsentRow } from './aim.ts';
import { changesOf } from './command.ts';
import { cutIn, effectOf } from './cut.ts';
import { hindranceOf } from './hindrance.ts';
import { above, beneath, inPlaceOf, type Leaving, neighboursOf } from './places.ts';
import { type Group, keyOf, type Row, typeOf } from './rundown.ts';
import { namedIn, numberIn, rowIn, type Scene, testPicturesIn } from './scene.ts';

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
  /** The same after a click on what is held otherwise. */
  again?: string;
  /** Its target is gone, and nobody here did it: pressed, it only takes the next one. */
  isLost?: true;
}

export interface Deck {
  in: KeyCap;
  out: KeyCap;
  next: KeyCap;
  send: KeyCap;
  clear: KeyCap;
}

const off = (says: string): KeyCap => ({ state: 'off', says });
const lost = (says: string): KeyCap => ({ state: 'off', says, isLost: true });

export function deckOf(scene: Scene): Deck {
  if (!scene.contact) {
    const none = off('No contact');
    return { in: none, out: none, next: none, send: none, clear: none };
  }
  const group = selectedGroup(scene);
  const first = scene.fresh ? off('The row is being added') : group ? groupIn(scene, group) : rowInKey(scene);
  const next = nextKey(scene);
  return {
    in: first,
    out: group ? groupOut(scene, group) : outKey(scene),
    next: first.state !== 'go' && next.state === 'on' ? { ...next, state: 'go' } : next,
    send: sendKey(scene),
    clear: clearKey(scene),
  };
}

function rowInKey(scene: Scene): KeyCap {
  const { selected, picked, current, air, played } = scene;
  const row = rowIn(scene, selected);
  if (selected && air.has(selected)) {
    const says = `${numberIn(scene, selected)} is on air`;
    return selected === current ? off(says) : lost(says);
  }
  if (!scene.rows.length) return off('Add a graphic first');
  if (selected?.startsWith('group:')) return lost('The group is gone');
  if (!row) return selected ? lost('The row was deleted') : off('Select a row');
  const hindrance = hindranceOf(row, scene);
  if (hindrance) return off(hindrance);
  const act = playing(row, scene);
  // What has just been on air seldom comes again: the likely next step stays the next one.
  const isDone = !picked && (selected === current || keyOf(row) in played);
  return { state: isDone ? 'on' : 'go', says: saying(row, act.out, scene), act };
}

/** What it means to play a row: whatever stands in its place makes room. */
export const playing = (row: Row, scene: Scene) => ({ in: keyOf(row), out: inPlaceOf(row, scene) });

/** All that comes and goes, by row numbers: short enough to be read in full. */
function saying(row: Row, out: readonly Leaving[], scene: Scene): string {
  if (typeOf(row) === 'cut') {
    const effect = `${numberIn(scene, keyOf(row))} ${effectOf(cutIn(row))}`;
    return scene.desktop?.isLive ? effect : `Rehearse only: ${effect}`;
  }
  const under = beneath(row, scene).filter(({ key }) => !out.some((leaving) => leaving.key === key));
  const over = above(row, scene);
  if (!out.length && !under.length && !over.length)
    return `${shortened(namedIn(scene, keyOf(row)))} on ${outputsOf(row.renderTarget).join(' and ')}`;
  const covered = under.map(({ key }) => numberIn(scene, key));
  const hides = over.map(({ key }) => ` under ${numberIn(scene, key)}`);
  const comes = `${numberIn(scene, keyOf(row))} in${under.length ? ` over ${listed(covered)}` : ''}${hides.join('')}`;
  const isPart = ({ key, outputs }: Leaving) => outputs.length < scene.air.get(key)!.outputs.length;
  const whole = out.filter((leaving) => !isPart(leaving)).map(({ key }) => numberIn(scene, key));
  const parts = out.filter(isPart).map(({ key, outputs }) => `${numberIn(scene, key)} on ${outputs}`);
  return out.length ? `${comes}, ${listed([...whole, ...parts])} out` : comes;
}

/** As much of a long title as a key has room for, so that the outputs behind it are read as well. */
export function shortened(title: string): string {
  const letters = [...title];
  return letters.length > 32 ? `${letters.slice(0, 30).join('').trimEnd()}…` : title;
}

export const listed = (names: string[]) => names.join(', ').replace(/, (?!.*, )/, ' and ');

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

function outKey(scene: Scene): KeyCap {
  const { aim, air, ended, played } = scene;
  const { out } = aim;
  if (out && air.has(out)) return { state: 'on', says: namedIn(scene, out), act: { out: leaving(scene, out) } };
  if (!air.size) return off('Nothing on air');
  if (!out) return lost('Select what goes out');
  if (!rowIn(scene, out)) return lost('It is not on air'); // a graphic from elsewhere never had a row
  const isOver = ended[out]?.isOver && (played[out] ?? 0) > aim.at;
  return lost(`${numberIn(scene, out)} is ${isOver ? 'out: its time was over' : 'not on air'}`);
}

/** Whether a row is still to come next: what was played since somebody aimed at it isn't. */
export const isNext = (scene: Pick<Scene, 'aim' | 'ended' | 'desktop'>, key: string): boolean =>
  scene.aim.next === key && cameAt(scene, key) <= scene.aim.at;

/** The last graphic makes room for the next one on the same output, unless it has no length: that waits for its own key. */
function nextKey(scene: Scene): KeyCap {
  const { aim, rows, selected, current, air } = scene;
  if (!rows.length) return off('Nothing to play');
  if (aim.next === null) return lost(selected ? 'End of the rundown' : 'Select a row');
  const row = rowIn(scene, aim.next);
  if (!row) return lost('The next row was deleted');
  const number = numberIn(scene, aim.next);
  if (air.has(aim.next)) return lost(`${number} is on air`);
  if (!isNext(scene, aim.next)) return lost(`${number} was played`);
  const hindrance = hindranceOf(row, scene);
  if (hindrance) return lost(hindrance);
  const inPlace = inPlaceOf(row, scene);
  const isPassing = ({ key, item }: { key: string; item: OnAir }) =>
    key === current && item.command.hold && !inPlace.some((other) => other.key === key);
  const out = [...neighboursOf(row, air).filter(isPassing), ...inPlace];
  return { state: 'on', says: saying(row, out, scene), act: { in: aim.next, out } };
}

/** A graphic that goes out wherever it is. */
function leaving({ air }: Scene, key: string): Leaving[] {
  const item = air.get(key);
  return item ? [{ key, outputs: item.outputs }] : [];
}

function sendKey(scene: Scene): KeyCap {
  const { aim, air, templates, look } = scene;
  const row = rowIn(scene, aim.send);
  const changes = row ? changesOf(row, templates.get(row.template), air.get(keyOf(row)), look) : [];
  if (!row || !changes.length) {
    const other = unsentRow(scene);
    if (other) return lost(`${numberIn(scene, other)} has changes`);
    return off(air.size ? 'The air is up to date' : 'Nothing on air');
  }
  const what = changes.length > 2 ? `${changes.length} changes` : changes.map(({ label }) => label).join(' and ');
  return { state: 'due', says: `${what} of ${namedIn(scene, keyOf(row))}`, act: { send: keyOf(row) } };
}

function clearKey(scene: Scene): KeyCap {
  const { air, runs, music } = scene;
  const tracks = new Set(Object.values(music));
  const count = air.size + testPicturesIn(scene).length + tracks.size;
  const isRunning = Object.keys(runs).length > 0;
  if (!count && !isRunning) return off('Nothing on air');
  const effect = count ? `${count} ${count === 1 ? 'goes' : 'go'} out` : 'the timeline stops';
  return { state: 'on', says: `Hold: ${effect}`, again: `Press again: ${effect}`, act: { clear: true } };
}
