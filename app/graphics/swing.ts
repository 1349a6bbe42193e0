import { endless } from './endless.ts';

const LIKE_A_PENDULUM = 'cubic-bezier(.364,0,.636,1)';

/** Moves an element to and fro for ever, softly at both ends; `at` is the part of the round that is over. */
export function swing(element: Element, one: Keyframe, other: Keyframe, round: number, at = 0) {
  const easing = LIKE_A_PENDULUM;
  endless(element, [{ ...one, easing }, { ...other, easing }, one], round, at * round);
}

/** Between two places in pixels, in milliseconds for there and back; at a part of that it begins. */
export type Sway = readonly [from: number, to: number, round: number, at?: number];

/** Moves an element across and down, each in its own time: so its way is always a new one. */
export function drift(element: Element, across: Sway, down: Sway) {
  const [x1, x2, ...slowly] = across;
  const [y1, y2, ...meanwhile] = down;
  swing(element, { translate: `${x1}px 0` }, { translate: `${x2}px 0` }, ...slowly);
  const added = { composite: 'add' } as const;
  swing(element, { ...added, translate: `0 ${y1}px` }, { ...added, translate: `0 ${y2}px` }, ...meanwhile);
}

/** Where something that drifts is after a time, for what depends on it. */
export function placeAt([from, to, round, at = 0]: Sway, time: number): number {
  return from + ((to - from) * (1 - Math.cos(2 * Math.PI * (time / round + at)))) / 2;
}
