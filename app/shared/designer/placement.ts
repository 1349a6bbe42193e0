import { asText, numericReading, recordOf } from '../looseValues.ts';
import { CANVAS } from './document.ts';

/** How far a scene moves from where it was designed to where it is wanted. */
export function placementOffset(wanted: unknown, designed: unknown): { x: number; y: number } {
  const [to, from] = [pointOf(wanted), pointOf(designed)];
  return { x: finite(to.x - from.x), y: finite(to.y - from.y) };
}

const finite = (distance: number) => (Number.isFinite(distance) ? distance : 0);

function pointOf(placement: unknown): { x: number; y: number } {
  const { x, y, origin } = recordOf(placement);
  const [across, down] = [numericReading(x ?? 0), numericReading(y ?? 0)];
  const from = asText(origin);
  const { width, height } = CANVAS;
  if (from === 'center') return { x: width / 2 + across, y: height / 2 + down };
  return {
    x: from.endsWith('right') ? width - across : across,
    y: from.startsWith('bottom') ? height - down : down,
  };
}
