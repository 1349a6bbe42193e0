/*
 * Draws 40 groups of concentric circles, eight rows of five, and then hands the sun and each group
 * to drift. FANS ties the two steps together: the constructor draws in its order, and setOff pairs
 * each g element with the entry of the same index, so every fan must stay exactly one g.
 */
import { Background, drawing } from '../../graphics/Background.ts';
import { drift } from '../../graphics/swing.ts';
import { tone } from '../../graphics/tones.ts';
import manifest from './AbstractWaves.ograf.json';

const RADIUS = 250;
const HORIZON = 430;
const [ROWS, COLUMNS] = [8, 5];
const RINGS = [1, 0.8, 0.6, 0.4, 0.2];
const FANS = Array.from({ length: ROWS * COLUMNS }, (_, i) => ({ row: Math.floor(i / COLUMNS), column: i % COLUMNS }));
type Fan = (typeof FANS)[number];

/** Ringed fans in rows, carried round by the swell that passes under them; the sun sinks behind them and rises again. */
export default class AbstractWaves extends Background {
  constructor() {
    super(manifest, drawing(['<circle class="sun" r="150" fill="var(--accent)"/>', ...FANS.map(draw)]));
  }

  protected override setOff() {
    drift(this.find('.sun'), [1480, 1200, 240_000, 0.1], [200, 270, 150_000, 0.05]);
    for (const [i, fan] of this.all('g').entries()) float(fan, FANS[i]!);
  }
}

function float(fan: HTMLElement, { row, column }: Fan) {
  const round = 13_000 + 700 * row;
  // The same half-column shift as in draw, so the value follows where a fan is seen: 1.2 at the
  // right of row 0, 3.01 at the left of row 7.
  const at = 2 - 0.2 * (column - 0.5 * (row % 2)) + 0.13 * row;
  drift(fan, [-26, 26, round, at], [18, -18, round, at + 0.25]);
}

function draw({ row, column }: Fan): string {
  // Odd rows lie half a spacing further left: column 0 is at 210 in row 0 and at -40 in row 1.
  const x = 2 * RADIUS * (column - 0.5 * (row % 2)) + 210;
  const y = HORIZON + (row * RADIUS) / 2;
  const near = row / (ROWS - 1);
  const colours = [tone(0.28 + 0.58 * near), tone(0.1 + 0.16 * near)];
  const ring = (part: number, i: number) =>
    `<circle cx="${x}" cy="${y}" r="${RADIUS * part}" fill="${colours[i % 2]}"/>`;
  return `<g>${RINGS.map(ring).join('')}</g>`;
}
