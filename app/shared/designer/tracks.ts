import {
  DEFAULT_EASING,
  type DesignerDurations,
  type DesignerKeyframe,
  type DesignerLayer,
  type Easing,
  totalOf,
} from './document.ts';
import { type DesignerLayerState, LAYER_STATE, STATE_PROPERTIES, type StateProperty } from './layerState.ts';
import { createLayerTimeline, type Mark, SAME_TIME, sets, type Value, valueAt, withHold } from './timeline.ts';

/** A keyframe of one property. */
export interface Key extends Mark {
  label: string;
}

/** The properties of a layer that have keyframes, each with its own in the order of time. */
export type Tracks = ReadonlyMap<StateProperty, readonly Key[]>;

/** What one draws with: a value, and where the timeline stands. */
export interface Moment {
  time: number;
  durations: DesignerDurations;
}

export const isSameTime = (one: number, other: number) => Math.abs(one - other) <= SAME_TIME;
export const stateOf = (layer: DesignerLayer, { time, durations }: Moment) =>
  createLayerTimeline(layer, durations).stateAt(time);

export function tracksOf(layer: DesignerLayer, durations: DesignerDurations): Map<StateProperty, readonly Key[]> {
  const keyframes = layer.timelineKeyframes.toSorted((one, other) => one.time - other.time);
  const tracks = new Map<StateProperty, readonly Key[]>();
  for (const name of STATE_PROPERTIES) {
    const setting = keyframes.filter((keyframe) => sets(keyframe, name));
    const keys = setting.map(({ time, state, easing, label }) => ({ time, value: state[name], easing, label }));
    const moves = keys.some(({ value }) => value !== keys[0]!.value);
    // A keyframe that sets everything is one only of what it changes.
    if (moves) tracks.set(name, withLeaving(keys, durations, layer.easing.end));
    else if (setting.some(({ properties }) => properties.includes(name))) tracks.set(name, keys);
  }
  return tracks;
}

/** The end of the hold is a keyframe too where something changes from there on. */
function withLeaving(keys: readonly Key[], durations: DesignerDurations, easing: Easing): readonly Key[] {
  const all = withHold([...keys], durations, easing);
  const added = all.findIndex((key) => !keys.includes(key));
  return added < 0 || all[added]!.value === all[added + 1]!.value ? keys : all;
}

/** The layer with these keyframes and no others; what has none stays everywhere as it is `held`. */
export function withTracks(
  layer: DesignerLayer,
  tracks: Tracks,
  durations: DesignerDurations,
  held: DesignerLayerState = stateOf(layer, { time: durations.start, durations }),
): DesignerLayer {
  const keyframes = new Map<string, DesignerKeyframe>();
  for (const [name, keys] of tracks) {
    for (const { time, value, easing, label } of keys) {
      const place = JSON.stringify([time, easing, label]);
      const keyframe = keyframes.get(place) ?? { id: '', time, state: { ...held }, properties: [], easing, label };
      Object.assign(keyframe.state, { [name]: value });
      keyframe.properties.push(name);
      keyframes.set(place, keyframe);
    }
  }
  const ordered = [...keyframes.values()].sort((one, other) => one.time - other.time);
  const timelineKeyframes = ordered.map((keyframe, i) => ({ ...keyframe, id: `${layer.id}-kf-${i + 1}` }));
  return withStates({ ...layer, states: { ...layer.states, hold: held }, timelineKeyframes }, durations);
}

/** The three named states are how the layer looks first, in the hold and last. */
function withStates(layer: DesignerLayer, durations: DesignerDurations): DesignerLayer {
  const { stateAt } = createLayerTimeline(layer, durations);
  return {
    ...layer,
    states: { start: stateAt(0), hold: stateAt(durations.start), end: stateAt(totalOf(durations)) },
  };
}

/** How long a change counts: always, as long as the layer stays as in the hold, or for one moment, as a keyframe. */
export type Reach = 'always' | 'hold' | 'moment';

/** What a change of a property will do where the timeline stands. */
export function reachOf(tracks: Tracks, name: StateProperty, { time, durations }: Moment): Reach {
  const keys = tracks.get(name) ?? [];
  if (!keys.length && !canGlide(name)) return 'always';
  const [from, to] = [durations.start, durations.start + durations.hold];
  const isStill =
    !keys.some((key) => key.time > from && key.time < to) &&
    (!keys.length || valueAt(name, keys, from) === valueAt(name, keys, to));
  if (time < from || time > to || !isStill) return 'moment';
  return keys.length ? 'hold' : 'always';
}

/** A font or an alignment never moves unless it was told to. */
const canGlide = (name: StateProperty) => LAYER_STATE[name].range !== undefined || name === 'fill' || name === 'stroke';

/** The layer with other values where the timeline stands, as long as they reach; else the hold keeps what it has. */
export function withValues(layer: DesignerLayer, values: Partial<DesignerLayerState>, moment: Moment): DesignerLayer {
  const { durations } = moment;
  const tracks = tracksOf(layer, durations);
  const held = { ...stateOf(layer, { time: durations.start, durations }) };
  for (const [name, value] of Object.entries(values) as [StateProperty, Value][]) {
    const keys = tracks.get(name) ?? [];
    const reach = reachOf(tracks, name, moment);
    if (reach === 'always') Object.assign(held, { [name]: value });
    else if (reach === 'hold') tracks.set(name, withHeld(keys, value, durations.start));
    else tracks.set(name, withMoment(name, keys, held[name], value, moment));
  }
  return withTracks(layer, tracks, durations, held);
}

function withMoment(name: StateProperty, keys: readonly Key[], held: Value, value: Value, moment: Moment): Key[] {
  const { time, durations } = moment;
  const [from, to] = [durations.start, durations.start + durations.hold];
  if (time < from && !keys.some((key) => key.time > time + SAME_TIME && key.time <= from)) {
    return withKey(withKey(keys, from, held), time, value);
  }
  if (time > to && !keys.some((key) => key.time < time - SAME_TIME && key.time >= to)) {
    return withKey(withKey(keys, to, keys.length ? valueAt(name, keys, to) : held), time, value);
  }
  return withKey(keys, time, value);
}

/** Another value for the keyframes between which the layer stays as it is in the hold. */
function withHeld(keys: readonly Key[], value: Value, start: number): Key[] {
  const at = Math.max(
    0,
    keys.findLastIndex((key) => key.time <= start),
  );
  const isOther = (key: Key) => key.value !== keys[at]!.value;
  const first = keys.slice(0, at).findLastIndex(isOther) + 1;
  const after = keys.findIndex((key, i) => i > at && isOther(key));
  return keys.map((key, i) => (i >= first && (after < 0 || i < after) ? { ...key, value } : key));
}

/** A new keyframe goes on as the one before it did. */
function withKey(keys: readonly Key[], time: number, value: Value): Key[] {
  const known = keys.find((key) => isSameTime(key.time, time));
  if (known) return keys.map((key) => (key === known ? { ...key, value } : key));
  const before = keys.filter((key) => key.time < time);
  const key = { time, value, easing: before.at(-1)?.easing ?? [...DEFAULT_EASING], label: '' };
  return [...before, key, ...keys.slice(before.length)];
}

/** The layer with its whole way elsewhere, from before it comes in until it is gone. */
export function withPathMoved(
  layer: DesignerLayer,
  by: { x: number; y: number },
  durations: DesignerDurations,
): DesignerLayer {
  const still = stateOf(layer, { time: durations.start, durations });
  const tracks = tracksOf(layer, durations);
  for (const name of ['x', 'y'] as const) {
    const moved = (value: Value) => Math.round(Number(value) + by[name]);
    const keys = tracks.get(name);
    if (keys)
      tracks.set(
        name,
        keys.map((key) => ({ ...key, value: moved(key.value) })),
      );
    else still[name] = moved(still[name]);
  }
  return withTracks(layer, tracks, durations, still);
}

/** A keyframe here for each property, with the value that it has; where all have one, they go. */
export function withKeysToggled(layer: DesignerLayer, names: readonly StateProperty[], moment: Moment): DesignerLayer {
  const { time, durations } = moment;
  const [tracks, state] = [tracksOf(layer, durations), stateOf(layer, moment)];
  const isHere = (key: Key) => isSameTime(key.time, time);
  const allThere = names.every((name) => tracks.get(name)?.some(isHere));
  for (const name of names) {
    const keys = tracks.get(name) ?? [];
    const left = allThere ? keys.filter((key) => !isHere(key)) : withKey(keys, time, state[name]);
    if (left.length) tracks.set(name, left);
    else tracks.delete(name);
  }
  return withTracks(layer, tracks, durations);
}

/** Which keyframes of a layer: those at one time, of one property or of all. */
export interface KeyPlace {
  time: number;
  name?: StateProperty;
}

/** The layer with keyframes changed; those that a changed one meets make room for it. */
export function withKeys(
  layer: DesignerLayer,
  durations: DesignerDurations,
  change: (key: Key, name: StateProperty) => Key | null,
): DesignerLayer {
  const tracks = tracksOf(layer, durations);
  for (const [name, keys] of tracks) {
    const after = keys.map((key) => change(key, name));
    const moved = after.filter((key, i) => key && key !== keys[i]) as Key[];
    const isMet = (key: Key) => !moved.includes(key) && moved.some((other) => isSameTime(other.time, key.time));
    const left = after.filter((key): key is Key => key !== null && !isMet(key));
    if (left.length)
      tracks.set(
        name,
        left.sort((one, other) => one.time - other.time),
      );
    else tracks.delete(name);
  }
  return withTracks(layer, tracks, durations);
}

const isAt = ({ time, name }: KeyPlace, key: Key, ofName: StateProperty) =>
  isSameTime(key.time, time) && (!name || name === ofName);

const STEP_MS = 10;

/** When keyframes are that were moved on by so much: past others of the same property, so that none is covered. */
export function timeAfter(layers: readonly DesignerLayer[], place: KeyPlace, by: number, durations: DesignerDurations) {
  const tracks = layers.flatMap((layer) => [...tracksOf(layer, durations)]);
  const moved = tracks.filter(([name, keys]) => keys.some((key) => isAt(place, key, name)));
  if (!moved.length) return null;
  const isTaken = (time: number) => moved.some(([, keys]) => keys.some((key) => isSameTime(key.time, time)));
  const total = totalOf(durations);
  let time = Math.min(total, Math.max(0, place.time + by));
  while (isTaken(time)) time += Math.sign(by) * STEP_MS;
  return time >= 0 && time <= total ? time : null;
}

export function withKeysMoved(layer: DesignerLayer, place: KeyPlace, to: number, durations: DesignerDurations) {
  const time = Math.round(Math.min(totalOf(durations), Math.max(0, to)));
  return withKeys(layer, durations, (key, name) => (isAt(place, key, name) ? { ...key, time } : key));
}

export const withoutKeys = (layer: DesignerLayer, place: KeyPlace, durations: DesignerDurations) =>
  withKeys(layer, durations, (key, name) => (isAt(place, key, name) ? null : key));

/** How it goes on from these keyframes. */
export const withEasing = (layer: DesignerLayer, place: KeyPlace, easing: Easing, durations: DesignerDurations) =>
  withKeys(layer, durations, (key, name) => (isAt(place, key, name) ? { ...key, easing } : key));
