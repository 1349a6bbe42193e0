import { Background, drawing } from '../../graphics/Background.ts';
import { chance } from '../../graphics/chance.ts';
import { endless, moments } from '../../graphics/endless.ts';
import { drift, placeAt, type Sway } from '../../graphics/swing.ts';
import { tone } from '../../graphics/tones.ts';
import manifest from './FloatingDots.ograf.json';

const PITCH = 120;
const DOT = 34;
const DOTS = Array.from({ length: 16 * 9 }, (_, i) => ({ column: i % 16, row: Math.floor(i / 16) }));
const ROUND = 130_000;
const STEPS = 52;

interface Disc {
  r: number;
  colour: string;
  across: Sway;
  down: Sway;
}

/** Their ways never cross. */
const DISCS: Disc[] = [
  { r: 105, colour: 'var(--accent)', across: [260, 1660, ROUND, 0.6], down: [210, 870, ROUND, 0.35] },
  { r: 230, colour: tone(0.85), across: [280, 1640, ROUND, 0.07], down: [240, 840, ROUND / 3, 0.49] },
];

/** Dots that make way for the discs that pass between them. */
export default class FloatingDots extends Background {
  constructor() {
    const dots = DOTS.map(() => `<circle class="dot" fill="${tone(0.55)}"/>`);
    const discs = DISCS.map(({ r, colour }) => `<circle class="disc" r="${r}" fill="${colour}"/>`);
    super(manifest, drawing([...dots, ...discs]));
  }

  protected override setOff() {
    for (const [i, disc] of this.all('.disc').entries()) drift(disc, DISCS[i]!.across, DISCS[i]!.down);
    for (const [i, dot] of this.all('.dot').entries()) {
      // The steps of one fall between those of another, so that no rhythm is seen.
      const ahead = chance(i, 0) / STEPS;
      const way = moments(STEPS, (time) => makeWay(DOTS[i]!, (time + ahead) * ROUND));
      const frames = { translate: way.map(([x, y]) => `${x}px ${y}px`), r: way.map(([, , r]) => `${r}px`) };
      endless(dot, frames, ROUND, (1 - ahead) * ROUND);
    }
  }
}

/** Each disc pushes a dot away, and makes it the smaller the nearer it is. */
function makeWay({ column, row }: (typeof DOTS)[number], time: number): number[] {
  let [x, y, r] = [PITCH * (column + 0.5), PITCH * (row + 0.5), DOT];
  for (const disc of DISCS) {
    const [left, top] = [placeAt(disc.across, time), placeAt(disc.down, time)];
    const away = Math.hypot(x - left, y - top);
    const pushed = Math.hypot(away, disc.r + 22) / away;
    [x, y, r] = [left + (x - left) * pushed, top + (y - top) * pushed, r / pushed];
  }
  return [x, y, r].map((it) => Math.round(it * 10) / 10);
}
