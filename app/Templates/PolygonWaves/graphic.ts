/*
 * Draws seven swells as zigzag paths in front of a drifting sun. For each swell `crestAt` works
 * out the folds at 32 moments of a round, and both the body and its lit facets are built from
 * these same crests, so they move as one.
 */
import { Background, drawing } from '../../graphics/Background.ts';
import { chance } from '../../graphics/chance.ts';
import { endless, moments } from '../../graphics/endless.ts';
import { drift } from '../../graphics/swing.ts';
import { tone } from '../../graphics/tones.ts';
import manifest from './PolygonWaves.ograf.json';

/** From the horizon to the shore. */
const SWELLS = 7;
/**
 * With up to ten folds the numbers given to `chance` for folds (from 10), and for facets (from 20
 * and from 30), stay apart; an eleventh fold would share 20 with the first facet.
 */
const FOLDS = 9;
const SUN = Array.from({ length: 18 }, (_, i): Point => {
  const angle = (2 * Math.PI * i) / 18;
  return [160 * Math.cos(angle), 160 * Math.sin(angle)];
});

type Point = [x: number, y: number];

/** Swells cut out of folded paper, and a sun with corners behind them. */
export default class PolygonWaves extends Background {
  constructor() {
    const swells = Array.from({ length: SWELLS }, (_, i) => {
      // Runs from 0 at the horizon to 1 at the shore, so the body's tone goes from 0.08 to 0.88. A
      // single swell would divide by zero.
      const near = i / (SWELLS - 1);
      return `<path class="swell" fill="${tone(0.08 + 0.8 * near)}"/><path class="lit" fill="${tone(0.2 + 0.8 * near)}"/>`;
    });
    const sun = `<path class="sun" fill="var(--accent)" d="${shape(SUN)}"/>`;
    super(manifest, drawing([sun, ...swells]));
  }

  protected override setOff() {
    drift(this.find('.sun'), [620, 460, 140_000], [215, 175, 110_000]);
    const [swells, lit] = [this.all('.swell'), this.all('.lit')];
    for (const [i, swell] of swells.entries()) {
      const round = 19_000 + 2300 * i;
      const crests = moments(32, (time) => crestAt(i, time));
      // The crest runs from left to right, so the lower right corner must come before the lower
      // left one, or the outline would cross itself.
      endless(swell, { d: crests.map((crest) => `path("${shape([...crest, [2200, 1200], [-250, 1200]])}")`) }, round);
      endless(lit[i]!, { d: crests.map((crest) => `path("${facets(crest, i)}")`) }, round);
    }
  }
}

/** Where the folds of a swell are, as it runs through beneath them. */
function crestAt(swell: number, time: number): Point[] {
  // One round adds a full circle. Below, `turn` is only ever taken once, plus or minus, so the
  // last picture meets the first without a jump.
  const turn = 2 * Math.PI * (time + chance(swell, 0));
  const high = 34 + 9 * swell;
  return Array.from({ length: FOLDS }, (_, i) => {
    const x = -200 + 310 * (i + 0.5 * chance(swell, 10 + i));
    const phase = x / (230 + 20 * swell);
    // Odd folds are lifted and even ones lowered by half, which keeps the zigzag even where the
    // waves are flat.
    const rise = Math.sin(phase - turn) + 0.5 * Math.sin(0.43 * phase + turn) + (i % 2 ? 0.5 : -0.5);
    // A smaller y is higher up, hence the minus. The middle line lies at 240 for the first swell
    // and at 990 for the last.
    return [x + 30 * Math.cos(phase - turn), 240 + 125 * swell - high * rise];
  });
}

/** Between two folds the paper catches the light. */
function facets(crest: Point[], swell: number): string {
  return crest
    .slice(1)
    .map((to, i) => {
      const from = crest[i]!;
      const x = from[0] + (to[0] - from[0]) * (0.3 + 0.4 * chance(swell, 20 + i));
      // Measured from the lower of the two folds, since y grows downwards.
      const y = Math.max(from[1], to[1]) + 90 + 60 * chance(swell, 30 + i);
      return shape([from, to, [x, y]]);
    })
    .join('');
}

const shape = (corners: Point[]) => `M${corners.map(([x, y]) => `${x.toFixed(1)} ${y.toFixed(1)}`).join('L')}z`;
