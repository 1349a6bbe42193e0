import { Background, drawing } from '../../graphics/Background.ts';
import { endless } from '../../graphics/endless.ts';
import { tone } from '../../graphics/tones.ts';
import manifest from './Connections.ograf.json';
import styles from './graphic.css?inline';

/** A sea chart of square tiles: in each, lines bend around two opposite corners. */
const CHART = String.raw`
/\/\/\\/\/
\//\\/\\\/
\///\\\//\
//////\//\
///\\/////
\\\\//\///
////////\\`
  .trim()
  .split('\n');
const TILE = 240;
/** The outer tiles lie outside the frame: there the ships come from. */
const [LEFT, TOP] = [-TILE, -300];
/** Of the three lines around a corner the middle one is never covered: ships take it. */
const LINES = [64, 120, 176];
const WIDTH = 28;
/** Clockwise from the top. */
const SIDES = [
  [0, -1],
  [1, 0],
  [0, 1],
  [-1, 0],
] as const;

const WAKE = 520;
/** Pixels a second. */
const SPEED = 60;

const TILES = CHART.flatMap((row, y) => [...row].map((bends, x) => tile(bends, x, y)));
const ROUTES = findRoutes();

/** Ferry routes made of quarter bends, and sparks on their way. */
export default class Connections extends Background {
  constructor() {
    const paths = (kind: string) => ROUTES.map((route) => `<path class="${kind}" d="${route}"/>`);
    super(manifest, drawing([...TILES, ...paths('wake'), ...paths('ship')]), styles);
  }

  protected override setOff() {
    for (const [i, wake] of this.all('.wake').entries()) sail(wake, WAKE, i);
    for (const [i, ship] of this.all('.ship').entries()) sail(ship, 0, i);
  }
}

/** Ships and their wakes are dashes that move on by the distance from one ship to the next. */
function sail(line: HTMLElement, length: number, route: number) {
  const apart = 2100 + 190 * route;
  const round = (apart / SPEED) * 1000;
  line.style.strokeDasharray = `${length} ${apart - length}`;
  endless(line, { strokeDashoffset: [length, length - apart] }, round, route * 0.37 * round);
}

function tile(bends: string, column: number, row: number): string {
  const [left, top] = [LEFT + column * TILE, TOP + row * TILE];
  if (left < 0 || left >= 1920 || top <= -TILE || top >= 1080) return '';
  // One bend passes over the other.
  const lower = (column + row) % 2;
  return [lower, 1 - lower]
    .map((low) => {
      const right = bends === '/' ? low : 1 - low;
      return bend(left + right * TILE, top + low * TILE, right ? -1 : 1, low ? -1 : 1);
    })
    .join('');
}

/** Three lines around a corner, and the water that covers what lies below them. */
function bend(x: number, y: number, across: number, down: number): string {
  const clockwise = across === down ? 1 : 0;
  const there = (r: number) => `${x + across * r} ${y}A${r} ${r} 0 0 ${clockwise} ${x} ${y + down * r}`;
  const back = (r: number) => `${x} ${y + down * r}A${r} ${r} 0 0 ${1 - clockwise} ${x + across * r} ${y}`;
  const lines = LINES.map((r) => `M${there(r + WIDTH / 2)}L${back(r - WIDTH / 2)}z`);
  const water = `M${there(LINES.at(-1)! + WIDTH)}L${x} ${y}z`;
  return `<path fill="${tone(0)}" d="${water}"/><path fill="${tone(0.28)}" d="${lines.join('')}"/>`;
}

/** The long ways along the middle lines, from one border of the chart to another. */
function findRoutes(): string[] {
  const found: string[] = [];
  const ends = new Set<string>();
  for (const [y, row] of CHART.entries())
    for (const x of row.split('').keys())
      for (const [side, [across, down]] of SIDES.entries()) {
        if (CHART[y + down]?.[x + across] || ends.has(`${x} ${y} ${side}`)) continue;
        const { route, tiles, end } = follow(x, y, side);
        ends.add(end);
        if (tiles > 7) found.push(route);
      }
  return found;
}

function follow(x: number, y: number, side: number) {
  const middleOf = (side: number) => {
    const [across, down] = SIDES[side]!;
    return `${LEFT + (x + 0.5 + across / 2) * TILE} ${TOP + (y + 0.5 + down / 2) * TILE}`;
  };
  let route = `M${middleOf(side)}`;
  for (let tiles = 1; ; tiles++) {
    const to = CHART[y]![x] === '/' ? 3 - side : side ^ 1;
    const clockwise = (to - side + 4) % 4 === 1 ? 0 : 1;
    route += `A${TILE / 2} ${TILE / 2} 0 0 ${clockwise} ${middleOf(to)}`;
    const [across, down] = SIDES[to]!;
    if (!CHART[y + down]?.[x + across]) return { route, tiles, end: `${x} ${y} ${to}` };
    [x, y, side] = [x + across, y + down, (to + 2) % 4];
  }
}
