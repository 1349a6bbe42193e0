import type { DesignerDocument, DesignerDurations } from './document.ts';
import { fitToFootage } from './sanitizeDocument.ts';
import { type Moment, stateOf, tracksOf, withTracks } from './tracks.ts';

/** The document with other lengths; what moves in a part of it is stretched along. */
export function withDurations(document: DesignerDocument, wanted: DesignerDurations): DesignerDocument {
  const before = document.durations;
  const durations = fitToFootage(wanted, document.layers);
  const stretched = (time: number) => Math.round(timeIn(durations, time, before));
  const layers = document.layers.map((layer) => {
    if (!layer.timelineKeyframes.length) return layer;
    const tracks = [...tracksOf(layer, before)].map(
      ([name, keys]) => [name, keys.map((key) => ({ ...key, time: stretched(key.time) }))] as const,
    );
    return withTracks(layer, new Map(tracks), durations, stateOf(layer, { time: before.start, durations: before }));
  });
  return { ...document, durations, layers };
}

/** The same moment on a timeline of other lengths, in the same part of it. */
export function momentIn(after: DesignerDurations, { time, durations: before }: Moment): number {
  if (after === before) return time;
  const there = timeIn(after, time, before);
  if (time < before.start) return Math.floor(there);
  return time > before.start + before.hold ? Math.ceil(there) : Math.round(there);
}

/** Whether all layers only wait in the hold. */
export function isHoldStill({ layers, durations: { start, hold } }: DesignerDocument): boolean {
  return !layers.some(({ timelineKeyframes }) =>
    timelineKeyframes.some(({ time }) => time > start && time < start + hold),
  );
}

/** Where a time of one timeline lies on another. */
function timeIn(after: DesignerDurations, time: number, before: DesignerDurations): number {
  const part = (from: number, length: number, now: number) => (length ? ((time - from) * now) / length : 0);
  const out = before.start + before.hold;
  if (time < before.start) return part(0, before.start, after.start);
  if (time <= out) return after.start + part(before.start, before.hold, after.hold);
  return after.start + after.hold + part(out, before.end, after.end);
}
