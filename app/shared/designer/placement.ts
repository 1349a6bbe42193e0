import { asText, numericReading, recordOf } from '../looseValues.ts';
import type { Box, Point } from './boxes.ts';
import { CANVAS, type DesignerPlacement } from './document.ts';

/** A distance along an edge of the picture, from its beginning, its middle or its end. */
interface Distance {
  from: 0 | 0.5 | 1;
  length: number;
  edge: number;
}

/**
 * How far a scene moves from where it was designed to where it is wanted. Wanted at another corner, it comes to stand
 * there with its own, by what is seen of it now; a drawing that never got a place only moves.
 */
export function placementOffset(wanted: unknown, designed: unknown, seenNow: () => Box | null): Point {
  const [to, from] = [distancesOf(wanted), distancesOf(designed)];
  const isPlaced = [from.x, from.y].some((distance) => distance.from || distance.length);
  const isSameCorner = to.x.from === from.x.from && to.y.from === from.y.from;
  const seen = isPlaced && !isSameCorner ? seenNow() : null;
  if (!seen) return { x: finite(pointOf(to.x) - pointOf(from.x)), y: finite(pointOf(to.y) - pointOf(from.y)) };
  return { x: finite(beginOf(seen.width, to.x) - seen.x), y: finite(beginOf(seen.height, to.y) - seen.y) };
}

const FAR = 10_000;

/**
 * Cuts a scene where its picture ended, so that what waits outside isn't seen once it is moved. Where something reaches
 * over that edge while the graphic stands, it stays whole.
 */
export function clipOf({ x, y, width, height }: Box): string {
  const isOver = [y < 0, x + width > CANVAS.width, y + height > CANVAS.height, x < 0];
  return `inset(${isOver.map((reaches) => (reaches ? `-${FAR}px` : '0px')).join(' ')})`;
}

/** The placement of what stands there, measured from one of its corners. */
export function placementAt(origin: DesignerPlacement['origin'], seen: Box): DesignerPlacement {
  const { x, y } = distancesOf({ origin });
  return { x: lengthTo(seen.x, seen.width, x), y: lengthTo(seen.y, seen.height, y), origin };
}

function distancesOf(placement: unknown): { x: Distance; y: Distance } {
  const { x, y, origin } = recordOf(placement);
  const corner = asText(origin);
  const isMiddle = corner === 'center';
  return {
    x: { from: isMiddle ? 0.5 : corner.endsWith('right') ? 1 : 0, length: numericReading(x ?? 0), edge: CANVAS.width },
    y: {
      from: isMiddle ? 0.5 : corner.startsWith('bottom') ? 1 : 0,
      length: numericReading(y ?? 0),
      edge: CANVAS.height,
    },
  };
}

const pointOf = ({ from, length, edge }: Distance) => from * edge + (from === 1 ? -length : length);

/** Where something begins that stands at a distance; its other end stays in the picture too, as long as there is room. */
function beginOf(size: number, { from, length, edge }: Distance): number {
  const room = Math.max(0, edge - size);
  const inward = from === 0.5 ? Math.min(room / 2, Math.max(-room / 2, length)) : Math.min(room, length);
  return from * (edge - size) + (from === 1 ? -inward : inward);
}

function lengthTo(begin: number, size: number, { from, edge }: Distance): number {
  const after = begin - from * (edge - size);
  return Math.round(from === 1 ? -after : after);
}

const finite = (distance: number) => (Number.isFinite(distance) ? distance : 0);
