/*
 * Lengthens the intro or the outro and moves the layers' keyframes along, so that movements are
 * postponed, not stretched. The wanted length is first fitted to the footage, and a result that is
 * still too short throws before any layer is touched. Each animated layer is then taken apart into
 * tracks, shifted and put together under the new durations.
 */
import type { DesignerDocument, DesignerDurations, DesignerLayer } from '../document.ts';
import { fitToFootage } from '../sanitizeDocument.ts';
import { isSameTime, type Key, stateOf, tracksOf, withTracks } from '../tracks.ts';

type Way = 'start' | 'end';

/** The document with so much time to come or to go, if it had less. What moves keeps its pace. */
export function withRoom(document: DesignerDocument, way: Way, needed: number): DesignerDocument {
  const before = document.durations;
  if (needed <= before[way]) return document;
  // Rounded up, so that a fraction can't leave the part shorter than `needed`: 700.2 asks for 701.
  const durations = fitToFootage({ ...before, [way]: Math.ceil(needed) }, document.layers);
  if (durations[way] < needed) throw new Error(`The footage leaves a duration of ${durations[way]} ms, not ${needed}.`);
  return { ...document, durations, layers: document.layers.map((layer) => withShift(layer, before, durations)) };
}

function withShift(layer: DesignerLayer, before: DesignerDurations, after: DesignerDurations): DesignerLayer {
  if (!layer.timelineKeyframes.length) return layer;
  // Read with the old durations, since the layer's keys still have their old times here.
  const held = stateOf(layer, { time: before.start, durations: before });
  const tracks = [...tracksOf(layer, before)].map(([name, keys]) => [name, shifted(keys, before, after)] as const);
  return withTracks(layer, new Map(tracks), after, held);
}

/** The intro stays at the beginning; hold and outro go along with their parts. */
function shifted(keys: readonly Key[], before: DesignerDurations, after: DesignerDurations): Key[] {
  // Where the outro begins: 600 + 3000 = 3600 before, and 4000 once the intro has 1000.
  const [outBefore, outAfter] = [before, after].map(({ start, hold }) => start + hold) as [number, number];
  return keys.flatMap((key, i) => {
    const { time } = key;
    if (isSameTime(time, before.start) && time < outBefore) {
      // The intro ends on this key. Its copy at the new start keeps the value still through the
      // added time (600 to 1000); without it, the next movement would begin early and run slower.
      // A last key has nothing to wait for.
      const waits = keys[i + 1] && !isSameTime(before.start, after.start);
      return waits ? [key, { ...key, time: after.start }] : [key];
    }
    if (time < before.start) return [key];
    // Measured from the start of the outro: 3700 becomes 4100 when that moves from 3600 to 4000.
    if (time >= outBefore) return [{ ...key, time: time - outBefore + outAfter }];
    return [{ ...key, time: Math.min(outAfter, time - before.start + after.start) }];
  });
}
