import { endless } from './endless.ts';

const RINGS = 5;
const STEP = 12_000;

/**
 * Rings that leave the sun in the corner, each a step nearer to the ground; after one step the picture is the same
 * again. The element is as large as the last ring, `sun` is the part of it from which they come.
 */
export function sendRings(element: HTMLElement, sun: number, direction: PlaybackDirection = 'normal') {
  const fade = [{ opacity: 1 }, { opacity: 1, offset: 1 - 1 / RINGS }, { opacity: 0 }];
  for (let i = 0; i < RINGS; i++) {
    const ring = element.appendChild(document.createElement('i'));
    for (const frames of [{ scale: [sun, 1] }, fade])
      endless(ring, frames, RINGS * STEP, (i + 0.6) * STEP).effect!.updateTiming({ direction });
  }
}
