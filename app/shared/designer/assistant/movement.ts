/*
 * Turns the animate and tween commands into keyframes. An animate command is first worked out as
 * two frames, a tween brings its own, and both then take the same path: room is made in the
 * timeline, and each property named by the frames gets new keys for one phase. Frame times count
 * from the start of their phase and become timeline times only at the end. What the hold shows at
 * its borders must survive a new intro or outro.
 */
import { CANVAS, DEFAULT_EASING, type DesignerDocument, type DesignerLayer, type Easing } from '../document.ts';
import type { DesignerLayerState, StateProperty } from '../layerState.ts';
import { type Value, valueAt } from '../timeline.ts';
import { isSameTime, type Key, stateOf, tracksOf, withTracks } from '../tracks.ts';
import type { Command } from './commands.ts';
import { withRoom } from './room.ts';
import { type AiStyle, canMove } from './style.ts';

type Phase = Command<'tween'>['phase'];

interface Frame {
  /** Milliseconds from the beginning of its part of the timeline. */
  time: number;
  style: AiStyle;
}

const EASINGS: Record<NonNullable<Command<'tween'>['easing']>, Easing> = {
  smooth: [...DEFAULT_EASING],
  linear: [0, 0, 1, 1],
  easeIn: [0.42, 0, 1, 1],
  easeOut: [0, 0, 0.58, 1],
  easeInOut: [0.42, 0, 0.58, 1],
};
/**
 * Applies to tweens; an animate command is built with exactly two frames.
 */
const FRAMES = { least: 2, most: 12 };
/**
 * Limits the time of the last frame within its phase, which for an animate command is delay plus
 * duration.
 */
const LONGEST_MS = 600_000;

/** A document with a layer that moves as a few words say. */
export function animated(
  document: DesignerDocument,
  layer: DesignerLayer,
  command: Command<'animate'>,
): DesignerDocument {
  const { phase, duration, delay = 0 } = command;
  if (duration <= 0) throw new Error('duration must be above 0 ms');
  if (delay < 0) throw new Error('delay must be a time from 0 ms');
  const { durations } = document;
  // The border with the hold: its start for an intro, its end for an outro. The layer's state
  // there is what the movement arrives at or leaves from.
  const time = phase === 'intro' ? durations.start : durations.start + durations.hold;
  const held = stateOf(layer, { time, durations });
  const away = { time: delay, style: awayFrom(held, layer, command) };
  // Takes the same properties as the away look, because withFrames reads the names from the first
  // frame and expects them in every other.
  const there = { time: delay + duration, style: pick(held, Object.keys(away.style)) };
  // An intro goes from away to there, an outro the other way round. With a delay of 400 and a
  // duration of 800, the frames stand at 400 and 1200 either way.
  const frames =
    phase === 'intro'
      ? [away, there]
      : [
          { ...there, time: delay },
          { ...away, time: delay + duration },
        ];
  return withFrames(document, layer, phase, frames);
}

const pick = (state: DesignerLayerState, names: string[]): AiStyle =>
  Object.fromEntries(names.map((name) => [name, state[name as StateProperty]]));

/** How a layer looks before it has come, or when it has gone. */
function awayFrom(held: DesignerLayerState, { type }: DesignerLayer, command: Command<'animate'>): AiStyle {
  const { kind, fromScale = 0.8 } = command;
  if (kind === 'fade') return { opacity: 0 };
  if (kind === 'slide') return slidFrom(held, command);
  if (fromScale < 0) throw new Error('fromScale must be a size from 0');
  // No size falls below 1, even with a fromScale of 0. At the default 0.8, a width of 500 starts
  // at 400.
  const scaled = (size: number) => Math.max(1, size * fromScale);
  const size = { width: scaled(held.width), height: scaled(held.height) };
  return type === 'text' ? { ...size, fontSize: scaled(held.fontSize) } : size;
}

/** A layer comes from where its movement begins, and goes on to where that leads; by itself from beyond the picture. */
function slidFrom({ x, y, width, height }: DesignerLayerState, command: Command<'animate'>): AiStyle {
  const { phase, direction = 'right', distance } = command;
  const isForward = direction === 'right' || direction === 'down';
  // Whether the far position has the larger coordinate. Moving right, an intro starts at a smaller
  // x and an outro ends at a larger one; moving left, it is the reverse.
  const isAfter = isForward === (phase === 'outro');
  const [name, at, size, edge] =
    direction === 'left' || direction === 'right'
      ? (['x', x, width, CANVAS.width] as const)
      : (['y', y, height, CANVAS.height] as const);
  // The shift that just clears the picture. With x 112 and width 500, an intro to the right shifts
  // by 612 and starts at -500, its right edge at 0. A layer already outside gets 0 rather than
  // being pulled inwards.
  const outside = Math.max(0, isAfter ? edge - at : at + size);
  return { [name]: at + (isAfter ? 1 : -1) * (distance ?? outside) };
}

/** A document with a layer that takes these looks one after another. */
export function tweened(document: DesignerDocument, layer: DesignerLayer, command: Command<'tween'>): DesignerDocument {
  const { phase, frames, easing = 'smooth' } = command;
  const { least, most } = FRAMES;
  if (frames.length < least || frames.length > most) throw new Error(`There must be ${least} to ${most} frames`);
  // Equal times count as late as well: 5 followed by 5 is refused.
  const isLate = frames.some(({ time }, i) => time < 0 || (i > 0 && time <= frames[i - 1]!.time));
  if (isLate) throw new Error('The frames must have strictly increasing times from 0 ms');
  const keys = Object.keys(frames[0]!.style);
  const still = keys.find((key) => !canMove(key));
  if (still) throw new Error(`${still} can't be tweened`);
  // The same number of keys, and each key of the first frame present, means the same set in
  // whatever order.
  const isSame = ({ style }: Frame) => Object.keys(style).length === keys.length && keys.every((key) => key in style);
  if (!keys.length || !frames.every(isSame)) throw new Error('Every frame must set the same style keys, at least one');
  return withFrames(document, layer, phase, frames, EASINGS[easing]);
}

function withFrames(
  document: DesignerDocument,
  { id }: DesignerLayer,
  phase: Phase,
  frames: readonly Frame[],
  easing = EASINGS.smooth,
): DesignerDocument {
  // Times strictly increase, so the last frame has the greatest.
  const needed = frames.at(-1)!.time;
  if (needed > LONGEST_MS) throw new Error(`No region lasts longer than a duration of ${LONGEST_MS} ms`);
  // Only an intro or outro may ask for a longer region. The hold keeps its length, and frames that
  // don't fit in it are refused below.
  const roomy = phase === 'hold' ? document : withRoom(document, phase === 'intro' ? 'start' : 'end', needed);
  // Must be read after room was made: the tracks are taken from the layers of the roomy document
  // and have to be measured by its durations.
  const { durations } = roomy;
  if (phase === 'hold' && needed > durations.hold) {
    throw new Error(
      `The hold region has a duration of ${durations.hold} ms, and the last frame a time of ${needed} ms`,
    );
  }
  const moved = (layer: DesignerLayer) => {
    const tracks = tracksOf(layer, durations);
    const held = stateOf(layer, { time: durations.start, durations });
    for (const name of Object.keys(frames[0]!.style) as StateProperty[]) {
      const keys = frames.map(
        ({ time, style }): Key => ({ time, value: (style as DesignerLayerState)[name], easing, label: '' }),
      );
      const before = tracks.get(name) ?? [];
      // Reads the old keys, not the new ones, so the borders keep the value they had. A property
      // without keys has its held value throughout.
      const valueIn = (time: number) => (before.length ? valueAt(name, before, time) : held[name]);
      tracks.set(name, withPart(before, keys, { phase, durations, valueIn }));
    }
    return withTracks(layer, tracks, durations, held);
  };
  return { ...roomy, layers: roomy.layers.map((layer) => (layer.id === id ? moved(layer) : layer)) };
}

interface Part {
  phase: Phase;
  durations: DesignerDocument['durations'];
  valueIn: (time: number) => Value;
}

/**
 * New keyframes for one part of the timeline; the others keep theirs. An intro ends at what the hold shows, and an outro
 * starts there.
 */
function withPart(before: readonly Key[], frames: readonly Key[], { phase, durations, valueIn }: Part): Key[] {
  const { start, hold } = durations;
  const out = start + hold;
  // An outro has no upper border, so no old key counts as later than it.
  const from = { intro: 0, hold: start, outro: out }[phase];
  const to = { intro: start, hold: out, outro: Number.POSITIVE_INFINITY }[phase];
  const keys = frames.map((key) => ({ ...key, time: from + key.time }));
  // Old keys on a border itself, within the tolerance of isSameTime, are dropped here and below; a
  // border key or a new frame takes their place.
  const earlier = before.filter(({ time }) => time < from && !isSameTime(time, from));
  const later = before.filter(({ time }) => time > to && !isSameTime(time, to));
  const [first, last] = [keys[0]!, keys.at(-1)!];
  const opening = { ...first, time: from, value: valueIn(from) };
  // After a hold movement the last value stays until the hold ends; an intro closes on the value
  // that the hold already had there.
  const closing = { ...last, time: to, value: phase === 'hold' ? last.value : valueIn(to) };
  // A frame of an intro or outro that falls on the border with the hold gives way to the border
  // key. An outro whose first frame sets opacity 0 at time 0 still starts from the opacity held.
  const inside = keys.filter(
    ({ time }) => !(phase === 'outro' && isSameTime(time, from)) && !(phase === 'intro' && isSameTime(time, to)),
  );
  // A hold needs an opening key only when its first frame comes later than its start. An intro
  // gets none.
  const begins = phase === 'outro' || (phase === 'hold' && !isSameTime(first.time, from));
  // A hold needs a closing key only if later keys exist; otherwise the change towards them would
  // begin right at the last frame.
  const ends = phase === 'intro' || (phase === 'hold' && later.length > 0 && !isSameTime(last.time, to));
  const all = [...earlier, ...(begins ? [opening] : []), ...inside, ...(ends ? [closing] : []), ...later];
  // Frames that were asked for always stay. A border key goes when each neighbour it has carries
  // the same value, since it would change nothing.
  const isNeeded = (key: Key, i: number) =>
    (key !== opening && key !== closing) || [all[i - 1], all[i + 1]].some((next) => next && next.value !== key.value);
  return all.filter(isNeeded);
}
