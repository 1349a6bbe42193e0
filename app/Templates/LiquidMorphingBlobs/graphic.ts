import { Background, drawing } from '../../graphics/Background.ts';
import { endless, moments } from '../../graphics/endless.ts';
import { tone } from '../../graphics/tones.ts';
import manifest from './LiquidMorphingBlobs.ograf.json';

/**
 * Drops of one liquid, each next to those that it melts together with: size, the middle of its way, how far it goes,
 * which way round, and where it begins.
 */
const DROPS = [
  { size: 450, x: 240, y: 110, across: 90, down: 70, turns: 1, from: 0 },
  { size: 230, x: 810, y: 640, across: 340, down: 130, turns: -1, from: 2.4 },
  { size: 350, x: 1500, y: 910, across: 120, down: 70, turns: 1, from: 1.4 },
  { size: 190, x: 1580, y: 190, across: 90, down: 70, turns: -1, from: 0.6 },
];
/** Depth lines around every drop, as parts of its size. */
const LINES = [1.3, 1.1, 0.93, 0.78, 0.64, 0.51, 0.39, 0.28];
const ROUND = 84_000;

interface Drop {
  size: number;
  x: number;
  y: number;
}
type Point = readonly [x: number, y: number];

/** Drops that reach for each other, melt together and part, with lines around them like the depths on a sea chart. */
export default class LiquidMorphingBlobs extends Background {
  constructor() {
    const lines = LINES.map((_, i) => `<path fill="${tone((i + 1) / LINES.length)}"/>`);
    super(manifest, drawing([...lines, '<circle r="46" fill="var(--accent)"/>']));
  }

  protected override setOff() {
    const way = moments(84, dropsAt);
    for (const [i, line] of this.all('path').entries())
      endless(line, { d: way.map((drops) => `path("${liquid(drops, LINES[i]!)}")`) }, ROUND);
    endless(this.find('circle'), { translate: way.map(([, drop]) => `${drop!.x}px ${drop!.y}px`) }, ROUND);
  }
}

function dropsAt(time: number): Drop[] {
  return DROPS.map(({ size, x, y, across, down, turns, from }) => {
    const angle = 2 * Math.PI * turns * time + from;
    return { size, x: x + across * Math.cos(angle), y: y + down * Math.sin(angle) };
  });
}

function liquid(drops: Drop[], part: number): string {
  const necks = drops.slice(1).map((drop, i) => neck(drops[i]!, drop, part));
  return drops.map((drop) => disc(drop, part)).join('') + necks.join('');
}

function disc({ x, y, size }: Drop, part: number): string {
  const r = size * part;
  return `M${(x - r).toFixed(1)} ${y.toFixed(1)}a${r} ${r} 0 1 1 ${2 * r} 0a${r} ${r} 0 1 1-${2 * r} 0z`;
}

/**
 * What joins two drops: a round bay on each side touches them both. Where the bays meet, the neck breaks, and its ends
 * draw back.
 */
function neck(one: Drop, other: Drop, part: number): string {
  const [r1, r2] = [one.size * part, other.size * part];
  const apart = Math.hypot(other.x - one.x, other.y - one.y);
  const bay = Math.max(0.4 * (r1 + r2), (apart - r1 - r2) / 2);
  // As if the first drop stood at zero and the other one to its right: the middle of the lower bay, ...
  const x = Math.min((apart ** 2 + (r1 + bay) ** 2 - (r2 + bay) ** 2) / (2 * apart), r1 + bay);
  const y = Math.sqrt(Math.max(0, (r1 + bay) ** 2 - x ** 2));
  // ... where it touches the drops, ...
  const [left, right] = [r1 / (r1 + bay), r2 / (r2 + bay)];
  const touch1: Point = [x * left, y * left];
  const touch2: Point = [apart + (x - apart) * right, y * right];
  // ... and where the neck is thinnest, or its ends are.
  const waist = Math.min(Math.max(x, Math.min(touch1[0], touch2[0])), Math.max(touch1[0], touch2[0]));
  const thick = Math.max(0, y - Math.sqrt(Math.max(0, bay ** 2 - (waist - x) ** 2)));
  const gap = Math.sqrt(Math.max(0, bay ** 2 - y ** 2));

  const [across, down] = [(other.x - one.x) / apart, (other.y - one.y) / apart];
  const at = (along: number, beside: number) =>
    `${(one.x + across * along - down * beside).toFixed(1)} ${(one.y + down * along + across * beside).toFixed(1)}`;
  const round = `A${bay.toFixed(1)} ${bay.toFixed(1)} 0 0 0 `;
  const between = ([x1, y1]: Point, [x2, y2]: Point) =>
    `M${at(x1, -y1)}${round}${at(x2, -y2)}L${at(x2, y2)}${round}${at(x1, y1)}z`;
  return between(touch1, [waist - gap, thick]) + between([waist + gap, thick], touch2);
}
