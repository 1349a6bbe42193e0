/*
 * Evaluates a timing curve: it searches for the point whose x is the progress, and returns the y
 * there. Anything but four finite numbers falls back to the default easing.
 */
import { DEFAULT_EASING } from './document.ts';

const STEPS = 14;
const CLOSE_ENOUGH = 0.0001;

/** Where a cubic curve is at this progress; it may leave 0..1 on the way. */
export function ease(points: readonly number[] | undefined, progress: number): number {
  const [x1, y1, x2, y2] = isCurve(points) ? points : DEFAULT_EASING;
  let [low, high] = [0, 1];
  // The progress itself is the first guess; a linear curve is done at once.
  let along = Math.min(1, Math.max(0, progress));
  // Each step halves the interval, which relies on x growing along the curve.
  for (let step = 0; step < STEPS; step++) {
    const x = bezier(x1, x2, along);
    if (Math.abs(x - progress) < CLOSE_ENOUGH) break;
    if (x < progress) low = along;
    else high = along;
    along = (low + high) / 2;
  }
  return bezier(y1, y2, along);
}

const isCurve = (points: readonly number[] | undefined): points is [number, number, number, number] =>
  points?.length === 4 && points.every(Number.isFinite);

function bezier(first: number, second: number, along: number): number {
  const left = 1 - along;
  // The end points 0 and 1 are built in: only `along` cubed remains of them.
  return along * (3 * left * (left * first + along * second) + along * along);
}
