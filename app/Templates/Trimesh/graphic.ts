/*
 * Covers the picture with triangular facets whose opacity follows a moving lamp. The facets are
 * worked out once, when the module loads; the constructor draws them as paths, and setOff gives
 * each an endless run of opacities from lightOn. A circle drifts along the same two sways, so the
 * light seems to come from it.
 */
import { Background, drawing } from '../../graphics/Background.ts';
import { endless, moments } from '../../graphics/endless.ts';
import { drift, placeAt, type Sway } from '../../graphics/swing.ts';
import manifest from './Trimesh.ograf.json';

/** Of the triangles on which the pyramids stand. */
const [SIDE, HEIGHT] = [320, 270];
const ROUND = 96_000;
const LAMP: Record<'across' | 'down', Sway> = { across: [240, 1680, ROUND, 0.31], down: [240, 840, ROUND / 2, 0.25] };

type Point = readonly [x: number, y: number];
type Facet = readonly [Point, Point, top: Point];

/**
 * Four rows of 13 pyramids with three facets each, 156 in all. Columns go from -1 to 11, half a
 * side apart, so that triangles reach past both edges.
 */
const FACETS = Array.from({ length: 1080 / HEIGHT }, (_, row) =>
  Array.from({ length: 1920 / (SIDE / 2) + 1 }, (_, column) => pyramid(column - 1, row)),
).flat(2);

/** A sheet of flat pyramids, and the light that crosses it. */
export default class Trimesh extends Background {
  constructor() {
    const facets = FACETS.map((corners) => `<path fill="var(--primary)" d="M${corners.join('L')}z"/>`);
    super(manifest, drawing([...facets, '<circle r="30" fill="var(--accent)"/>']));
  }

  protected override setOff() {
    const way = moments(32, (time): Point => [placeAt(LAMP.across, time * ROUND), placeAt(LAMP.down, time * ROUND)]);
    // Path i must belong to FACETS[i], so the drawing has to keep the order of the list.
    for (const [i, facet] of this.all('path').entries())
      endless(facet, { opacity: way.map((lamp) => lightOn(FACETS[i]!, lamp)) }, ROUND);
    drift(this.find('circle'), LAMP.across, LAMP.down);
  }
}

/** Every second one stands on its head. */
function pyramid(column: number, row: number): Facet[] {
  const [left, top] = [(column * SIDE) / 2, row * HEIGHT];
  // Column 0 of row 0 has its base at 270 and its tip at 0; column 1 has them the other way round.
  // The remainder for column -1 is -1, which counts as odd too.
  const [base, tip] = (column + row) % 2 ? [top, top + HEIGHT] : [top + HEIGHT, top];
  const [a, b, c]: Point[] = [
    [left, base],
    [left + SIDE, base],
    [left + SIDE / 2, tip],
  ];
  const middle: Point = [left + SIDE / 2, (2 * base + tip) / 3];
  return [
    [a!, b!, middle],
    [b!, c!, middle],
    [c!, a!, middle],
  ];
}

/** The more a facet faces the lamp, and the nearer it is, the brighter. */
function lightOn([a, b, top]: Facet, [x, y]: Point): number {
  const foot: Point = [(a[0] + b[0]) / 2, (a[1] + b[1]) / 2];
  const slope: Point = [foot[0] - top[0], foot[1] - top[1]];
  const way: Point = [x - (foot[0] + top[0]) / 2, y - (foot[1] + top[1]) / 2];
  // The 130 acts as the height of the lamp, so the distance is never 0 and can be divided by.
  const away = Math.hypot(...way, 130);
  const facing = (slope[0] * way[0] + slope[1] * way[1]) / Math.hypot(...slope) / away;
  const near = 1 / (1 + (away / 700) ** 2);
  // facing lies between -1 and 1, so a facet turned away keeps about 0.05, while one close to the
  // lamp could pass 1 and is capped.
  return Math.min(1, 0.05 + 0.05 * (1 + facing) + 0.62 * (1 + facing) * near);
}
