import type { DesignerDurations, DesignerLayer } from '../../../../shared/designer/document.ts';
import type { StateProperty } from '../../../../shared/designer/layerState.ts';
import { valueAt } from '../../../../shared/designer/timeline.ts';
import { type Key, tracksOf } from '../../../../shared/designer/tracks.ts';
import type { TimeScale } from './scale.ts';

const STEP_PX = 3;

/** A curve over the timeline as a path, from one time to another. */
export function pathOf({ xOf, timeAt }: TimeScale, from: number, to: number, yOf: (time: number) => number): string {
  const points: string[] = [];
  const add = (x: number, time: number) => points.push(`${x.toFixed(1)} ${yOf(time).toFixed(1)}`);
  add(xOf(from), from);
  for (let x = xOf(from) + STEP_PX; x < xOf(to); x += STEP_PX) add(x, timeAt(x));
  add(xOf(to), to);
  return `M${points.join('L')}`;
}

/** How much of a layer is there at a time: 1 where it looks as in the hold, less the further it is from that. */
export function presenceOf(layer: DesignerLayer, durations: DesignerDurations): (time: number) => number {
  const tracks = tracksOf(layer, durations);
  const parts = [...tracks].flatMap(([name, keys]) => partOf(name, keys, durations.start));
  if (!parts.length) return () => 1;
  const visibility = visibilityOf(tracks.get('opacity'), durations.start);
  return (time) => Math.min(visibility(time), parts.reduce((sum, part) => sum + part(time), 0) / parts.length);
}

/** Whatever else is as in the hold, nothing is there of what can't be seen. */
function visibilityOf(keys: readonly Key[] = [], heldAt: number): (time: number) => number {
  const held = keys.length ? Number(valueAt('opacity', keys, heldAt)) : 0;
  return held > 0 ? (time) => Number(valueAt('opacity', keys, time)) / held : () => 1;
}

function partOf(name: StateProperty, keys: readonly Key[], heldAt: number): ((time: number) => number)[] {
  const held = valueAt(name, keys, heldAt);
  if (typeof held !== 'number') return [];
  const furthest = Math.max(...keys.map(({ value }) => Math.abs(Number(value) - held)));
  if (!furthest) return [];
  return [(time) => Math.max(0, 1 - Math.abs(Number(valueAt(name, keys, time)) - held) / furthest)];
}

export const keyTimesOf = (layer: DesignerLayer): number[] => [
  ...new Set(layer.timelineKeyframes.map(({ time }) => time)),
];
