/*
 * Works out how a layer looks at any time from its keyframes. For each property the keyframes that
 * set it become a row of marks, `withHold` adds a mark at the end of the hold where one is needed,
 * and `valueAt` goes from mark to mark. Properties that don't change are settled once, so a
 * request for a state only has to compute the moving ones. A layer taken out early gets a second
 * set of tracks for its outro.
 */
import {
  DEFAULT_EASING,
  type DesignerDurations,
  type DesignerKeyframe,
  type DesignerLayer,
  type Easing,
} from './document.ts';
import { ease } from './easing.ts';
import { type DesignerLayerState, STATE_PROPERTIES, type StateProperty } from './layerState.ts';

export type Value = DesignerLayerState[StateProperty];

/** Set at this time, and how it goes on from there. */
export interface Mark {
  time: number;
  value: Value;
  /**
   * Shapes the way from this mark to the next, not the way to it.
   */
  easing: Easing;
}

/** How a layer changes by itself; each property's own timeline is made once. */
export interface LayerTimeline {
  stateAt(time: number): DesignerLayerState;
  /** The spans of time within a stretch in which something changes. */
  movesWithin(from: number, to: number): Span[];
}

export type Span = [from: number, to: number];

/** Keyframes closer than this are at one time. */
export const SAME_TIME = 2;

/** One that was taken out at a time of its hold leaves from where it was then. */
export function createLayerTimeline(layer: DesignerLayer, durations: DesignerDurations, outAt?: number): LayerTimeline {
  const keyframes = layer.timelineKeyframes.toSorted((one, other) => one.time - other.time);
  // Starts from the whole state of the first keyframe, or from the hold if there are none.
  const still = { ...(keyframes[0]?.state ?? layer.states.hold) };
  const tracks = new Map<StateProperty, Mark[]>();
  for (const name of STATE_PROPERTIES) {
    const marks = withHold(marksOf(name, keyframes), durations, layer.easing.end);
    if (!marks.length) continue;
    // The first keyframe may not set this property, so the value of its own first mark takes
    // precedence.
    Object.assign(still, { [name]: marks[0]!.value });
    if (marks.some(({ value }) => value !== marks[0]!.value)) tracks.set(name, marks);
  }
  const outro = durations.start + durations.hold;
  // A copy, so the hold goes on using the unchanged tracks.
  const leaving = new Map(tracks);
  if (outAt !== undefined) for (const [name, marks] of tracks) leaving.set(name, leftAt(outAt, name, marks, outro));
  const tracksAt = (time: number) => (time < outro ? tracks : leaving);
  return {
    stateAt: (time) => {
      // A new object for each call, so `still` is never written to.
      const state: Record<StateProperty, Value> = { ...still };
      for (const [name, marks] of tracksAt(time)) state[name] = valueAt(name, marks, time);
      return state as DesignerLayerState;
    },
    movesWithin: (from, to) => [...tracksAt(from).values()].flatMap((marks) => changesWithin(marks, from, to)),
  };
}

/** What the outro doesn't change goes on moving as it did in the hold. */
function leftAt(outAt: number, name: StateProperty, marks: Mark[], outro: number): Mark[] {
  const after = marks.filter(({ time }) => time > outro + SAME_TIME);
  // The last mark up to the end of the hold. There is none if all marks come later, and then
  // nothing has to be adapted.
  const last = marks[marks.length - after.length - 1];
  if (!last) return marks;
  if (after.some((mark) => mark.value !== last.value)) {
    // The outro changes this property, so it starts from the value at `outAt` and keeps its later
    // marks. If x was at 50 on its way to 100, it leaves from 50 without a jump.
    return [{ ...last, time: outro, value: valueAt(name, marks, outAt) }, ...after];
  }
  // Shifts all marks so that the end of the hold shows what `outAt` showed: with an outro at 3600
  // and `outAt` 1000, a mark at 1500 moves to 4100.
  return marks.map((mark) => ({ ...mark, time: mark.time + outro - outAt }));
}

function marksOf(name: StateProperty, keyframes: DesignerKeyframe[]): Mark[] {
  return keyframes
    .filter((keyframe) => sets(keyframe, name))
    .map(({ time, state, easing }) => ({ time, value: state[name], easing }));
}

/**
 * An empty list stands for all properties, and so does one that contains `easing`.
 */
export const sets = ({ properties }: DesignerKeyframe, name: StateProperty) =>
  !properties.length || properties.includes(name) || properties.includes('easing');

/** A change towards the outro waits until the hold is over. */
export function withHold<Marked extends Mark>(
  marks: Marked[],
  { start, hold }: DesignerDurations,
  easing: Easing = [...DEFAULT_EASING],
): Marked[] {
  const time = start + hold;
  // A mark at the end of the hold already says what the outro starts from.
  if (marks.some((mark) => Math.abs(mark.time - time) <= SAME_TIME)) return marks;
  const after = marks.findIndex((mark) => mark.time > time);
  // Undefined both when no mark comes later (index −2) and when all do (index −1); the marks then
  // stay as they are. With 50 at 300, 80 at 3900 and a hold that ends at 3600, another 50 is put
  // at 3600.
  const last = marks[after - 1];
  return last ? marks.toSpliced(after, 0, { ...last, time, easing }) : marks;
}

export function valueAt(name: StateProperty, marks: readonly Mark[], time: number): Value {
  // Needs at least one mark. Of several at one time the last counts, and before the first mark its
  // value already holds.
  const previous = marks.findLast((mark) => mark.time <= time) ?? marks[0]!;
  const next = marks.find((mark) => mark.time >= time) ?? previous;
  // True on a mark and after the last one; it also keeps the division below from having a zero
  // divisor.
  if (next.time <= previous.time) return previous.value;
  const progress = ease(previous.easing, (time - previous.time) / (next.time - previous.time));
  return between(name, previous.value, next.value, progress);
}

function between(name: StateProperty, from: Value, to: Value, progress: number): Value {
  if (typeof from === 'number' && typeof to === 'number') return from + (to - from) * progress;
  const isPaint = name === 'fill' || name === 'stroke';
  if (isPaint && isHex(from) && isHex(to)) return mixed(from, to, progress);
  // What can't be mixed, such as a font or `transparent`, changes at half of the way.
  return progress < 0.5 ? from : to;
}

/**
 * Only the form with six digits, since `mixed` reads the channels at fixed places.
 */
const isHex = (value: Value): value is string => /^#[0-9a-f]{6}$/i.test(String(value));

function mixed(from: string, to: string, progress: number): string {
  const channel = (at: number) => {
    const [one, other] = [from, to].map((colour) => Number.parseInt(colour.slice(at, at + 2), 16)) as [number, number];
    const value = Math.round(one + (other - one) * progress);
    // A curve may go beyond 0 and 1, so the channel is brought back into its range; the padding
    // keeps 5 as `05`.
    return Math.min(255, Math.max(0, value)).toString(16).padStart(2, '0');
  };
  return `#${channel(1)}${channel(3)}${channel(5)}`;
}

function changesWithin(marks: Mark[], from: number, to: number): Span[] {
  // Because of the `slice`, index `i` points to the mark before `mark`.
  return marks.slice(1).flatMap((mark, i): Span[] => {
    const last = marks[i]!;
    if (mark.value === last.value || mark.time < from || last.time > to) return [];
    const span: Span = [Math.max(from, last.time), Math.min(to, mark.time)];
    // A span without length stays only if it is a jump between two marks at one time. One that
    // merely touches the edge of the stretch is dropped: a change from 100 to 300 gives nothing
    // for a stretch from 300 on.
    return span[0] < span[1] || last.time === mark.time ? [span] : [];
  });
}
