import { type DesignerDocument, totalOf } from '../../../../shared/designer/document.ts';
import { isHoldStill } from '../../../../shared/designer/durations.ts';

/** Which time lies where on the timeline, in pixels from its left. */
export interface TimeScale {
  xOf(time: number): number;
  timeAt(x: number): number;
  /** Pixels for a second where it runs. */
  perSecond: number;
  /** A hold in which nothing moves is only this wide, so that intro and outro get the room. */
  folded: number;
  width: number;
}

const EDGE = 14;

export function createTimeScale(document: DesignerDocument, width: number): TimeScale {
  const { durations } = document;
  const { start, hold, end } = durations;
  const out = start + hold;
  const isStill = hold > 0 && start + end > 0 && isHoldStill(document);
  const room = Math.max(10, width - 2 * EDGE);
  const folded = isStill ? Math.min(room / 3, width > 1000 ? 190 : 142) : 0;
  const perMs = (room - folded) / Math.max(1, isStill ? start + end : totalOf(durations));
  const holdWidth = isStill ? folded : hold * perMs;
  const xOf = (time: number) => {
    if (time <= start) return EDGE + time * perMs;
    if (time <= out) return EDGE + start * perMs + (holdWidth * (time - start)) / hold;
    return EDGE + start * perMs + holdWidth + (time - out) * perMs;
  };
  const timeAt = (x: number) => {
    const from = x - EDGE - start * perMs;
    if (from <= 0) return Math.max(0, (x - EDGE) / perMs);
    if (from <= holdWidth) return start + (hold * from) / holdWidth;
    return Math.min(totalOf(durations), out + (from - holdWidth) / perMs);
  };
  return { xOf, timeAt, perSecond: perMs * 1000, folded, width };
}
