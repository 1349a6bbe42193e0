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
  { size: 230, x: 770, y: 660, across: 310, down: 130, turns: -1, from: 2.4 },
  { size: 350, x: 1520, y: 910, across: 120, down: 70, turns: 1, from: 1.4 },
  { size: 190, x: 1630, y: 180, across: 80, down: 70, turns: -1, from: 0.6 },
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
  const necks = drops.slice(1).map((drop, i) => reachFor(drops[i]!, drop, part) + reachFor(drop, drops[i]!, part));
  return drops.map((drop) => disc(drop, part)).join('') + necks.join('');
}

function disc({ x, y, size }: Drop, part: number): string {
  const r = size * part;
  return `M${(x - r).toFixed(1)} ${y.toFixed(1)}a${r} ${r} 0 1 1 ${2 * r} 0a${r} ${r} 0 1 1-${2 * r} 0z`;
}

/**
 * Half of what joins a drop to another one. On both sides of the neck a round bay touches both drops; when the bays meet,
 * the neck breaks, and a nose is left of it. All seen from the drop, with the other one on its right.
 */
function reachFor(drop: Drop, other: Drop, part: number): string {
  const [r, r2] = [drop.size * part, other.size * part];
  const apart = Math.hypot(other.x - drop.x, other.y - drop.y);
  const bay = Math.max(0.4 * (r + r2), (apart - r - r2) / 2);
  const x = Math.min((apart ** 2 + (r + bay) ** 2 - (r2 + bay) ** 2) / (2 * apart), r + bay);
  const y = Math.sqrt(Math.max(0, (r + bay) ** 2 - x ** 2));

  // Where the shore of the upper bay leaves the drop, and where it comes to the other one.
  const [from, to] = [Math.atan2(y, -x), Math.atan2(y, apart - x)];
  const isBroken = y < bay && from > Math.PI / 2 && to < Math.PI / 2;
  const shore = isBroken ? nose(r, Math.PI - from) : arc(x, -y, bay, from, Math.min(Math.max(Math.PI / 2, to), from));

  const [across, down] = [(other.x - drop.x) / apart, (other.y - drop.y) / apart];
  const at = ([along, beside]: Point) =>
    `${(drop.x + across * along - down * beside).toFixed(1)} ${(drop.y + down * along + across * beside).toFixed(1)}`;
  const [a, b, c, d] = shore.map(at);
  const [e, f, g, h] = shore.map(([along, beside]) => at([along, -beside]));
  return `M${a}C${b} ${c} ${d}L${h}C${g} ${f} ${e}z`;
}

type Curve = [Point, Point, Point, Point];

function arc(x: number, y: number, r: number, from: number, to: number): Curve {
  const pull = (4 / 3) * Math.tan((to - from) / 4);
  const at = (angle: number, ahead: number): Point => [
    x + r * (Math.cos(angle) - ahead * Math.sin(angle)),
    y + r * (Math.sin(angle) + ahead * Math.cos(angle)),
  ];
  return [at(from, 0), at(from, pull), at(to, -pull), at(to, 0)];
}

/** The upper side of what a drop stretches towards the other one, as wide as the angle. */
function nose(r: number, angle: number): Curve {
  const root: Point = [r * Math.cos(angle), -r * Math.sin(angle)];
  const tip: Point = [(r + r / Math.cos(angle)) / 2, 0];
  const corner: Point = [tip[0], (-r / 2) * Math.tan(angle / 2)];
  const towards = ([x, y]: Point): Point => [x + (2 / 3) * (corner[0] - x), y + (2 / 3) * (corner[1] - y)];
  return [root, towards(root), towards(tip), tip];
}
