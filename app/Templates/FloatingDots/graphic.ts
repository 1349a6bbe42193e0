import { Background, drawing } from '../../graphics/Background.ts';
import { endless, moments } from '../../graphics/endless.ts';
import { tone } from '../../graphics/tones.ts';
import manifest from './FloatingDots.ograf.json';

const PITCH = 120;
const DOTS = Array.from({ length: 16 * 9 }, (_, i): Point => [(i % 16) + 0.5, Math.floor(i / 16) + 0.5]);
/** Their ways never cross: how far from the middle, how often in one round, and where they begin. */
const DISCS = [
  { r: 105, colour: 'var(--accent)', x: 700, y: 330, across: 1, down: 1, from: [0.6, 0.6] },
  { r: 230, colour: tone(0.85), x: 680, y: 300, across: 1, down: 3, from: [-2.7, 1.5] },
] as const;
const ROUND = 130_000;

type Point = [x: number, y: number];

interface Disc {
  x: number;
  y: number;
  r: number;
}

/** Dots that make way for the discs that pass between them. */
export default class FloatingDots extends Background {
  constructor() {
    const dots = DOTS.map(() => `<circle class="dot" r="34" fill="${tone(0.55)}"/>`);
    const discs = DISCS.map(({ r, colour }) => `<circle class="disc" r="${r}" fill="${colour}"/>`);
    super(manifest, drawing([...dots, ...discs]));
  }

  protected override setOff() {
    const ways = moments(52, discsAt);
    for (const [i, dot] of this.all('.dot').entries())
      endless(
        dot,
        ways.map((discs) => makeWay(DOTS[i]!, discs)),
        ROUND,
      );
    for (const [i, disc] of this.all('.disc').entries())
      endless(disc, { translate: ways.map((discs) => `${discs[i]!.x}px ${discs[i]!.y}px`) }, ROUND);
  }
}

function discsAt(time: number): Disc[] {
  const turn = 2 * Math.PI * time;
  return DISCS.map(({ r, x, y, across, down, from }) => ({
    r,
    x: 960 + x * Math.cos(across * turn + from[0]),
    y: 540 + y * Math.sin(down * turn + from[1]),
  }));
}

/** Pushed away by each disc, and the smaller the nearer. */
function makeWay([column, row]: Point, discs: Disc[]): Keyframe {
  let [x, y, scale] = [column * PITCH, row * PITCH, 1];
  for (const disc of discs) {
    const [across, down] = [x - disc.x, y - disc.y];
    const pushed = Math.hypot(across, down, disc.r + 16) / Math.hypot(across, down);
    [x, y, scale] = [disc.x + across * pushed, disc.y + down * pushed, scale / pushed];
  }
  return { translate: `${x.toFixed(1)}px ${y.toFixed(1)}px`, r: `${(34 * scale).toFixed(1)}px` };
}
