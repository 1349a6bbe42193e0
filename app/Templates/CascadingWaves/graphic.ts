import { Background } from '../../graphics/Background.ts';
import { endless } from '../../graphics/endless.ts';
import manifest from './CascadingWaves.ograf.json';
import styles from './graphic.css?inline';

const SIZE = 120;
const [COLUMNS, ROWS] = [1920 / SIZE, 1080 / SIZE];
const QUARTERS = Array.from({ length: COLUMNS * ROWS }, (_, i) => ({ x: i % COLUMNS, y: Math.floor(i / COLUMNS) }));

/** From one wave to the next, and the part of it in which a quarter changes. */
const PERIOD = 14_000;
const CHANGING = 0.4;

/** Quarters whose round corner moves on when a wave out of the corner passes: discs become sails, sails stars, and back. */
export default class CascadingWaves extends Background {
  constructor() {
    const places = QUARTERS.map(({ x, y }) => `<i style="left: ${x * SIZE}px; top: ${y * SIZE}px"></i>`);
    super(manifest, places.join(''), styles);
  }

  protected override setOff() {
    for (const [i, quarter] of this.all('.picture i').entries()) change(quarter, QUARTERS[i]!);
  }
}

function change(quarter: HTMLElement, { x, y }: (typeof QUARTERS)[number]) {
  // The four of a disc change together.
  const away = Math.hypot(x >> 1, y >> 1) / Math.hypot(COLUMNS / 2, ROWS / 2);
  const rest = 0.6 - 0.42 * away;
  const crest = 0.95 - 0.4 * away;
  // Each of the four has another corner, clockwise from the upper left.
  const corner = y % 2 ? 3 - (x % 2) : x % 2;

  const stage = (wave: number, part: number, turned: number, opacity: number): Keyframe => ({
    offset: (wave + part * CHANGING) / 4,
    borderRadius: roundAt(corner + wave + turned),
    opacity,
  });
  const changes = [0, 1, 2, 3].flatMap((wave) => [
    { ...stage(wave, 0, 0, rest), easing: 'cubic-bezier(.5,0,.7,.7)' },
    { ...stage(wave, 0.45, 0.5, crest), easing: 'cubic-bezier(.3,.3,.4,1)' },
    stage(wave, 1, 1, rest),
  ]);
  endless(quarter, [...changes, stage(4, 0, 0, rest)], 4 * PERIOD, (4 - 1.1 * away) * PERIOD);
}

/** Halfway from one corner to the next both are half round. */
function roundAt(corner: number): string {
  const roundness = (it: number) => {
    const apart = Math.abs(corner - it) % 4;
    return Math.max(0, 1 - Math.min(apart, 4 - apart));
  };
  return [0, 1, 2, 3].map((it) => `${100 * roundness(it)}%`).join(' ');
}
