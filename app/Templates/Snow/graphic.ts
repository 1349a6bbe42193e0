import { chance } from '../../graphics/chance.ts';
import { endless, moments } from '../../graphics/endless.ts';
import { Graphic } from '../../graphics/Graphic.ts';
import type { Standpoints } from '../../graphics/motion.ts';
import { swing } from '../../graphics/swing.ts';
import styles from './graphic.css?inline';
import manifest from './snow.ograf.json';

interface Depth {
  /** Flakes that fall as one: there are so many of these sheets that nobody sees them. */
  sheets: number;
  flakes: number;
  size: number;
  /** For the height of the picture. */
  seconds: number;
  /** How far it takes them to either side. */
  wind: number;
}

/** From far away to right before the lens. */
const DEPTHS: Depth[] = [
  { sheets: 8, flakes: 46, size: 7, seconds: 16, wind: 90 },
  { sheets: 8, flakes: 16, size: 15, seconds: 10.5, wind: 170 },
  { sheets: 10, flakes: 4, size: 30, seconds: 7, wind: 300 },
];
/** In which the wind turns and turns back. */
const ROUND = 26_000;

/** Snow in three depths, in a wind that turns. */
export default class Snow extends Graphic {
  constructor() {
    const sheets = (depth: Depth, place: number) =>
      Array.from({ length: depth.sheets }, (_, i) => `<path d="${flakes(depth, 100 * place + i)}"/>`).join('');
    const depths = DEPTHS.map((depth, place) => `<svg>${sheets(depth, place)}</svg>`);
    super(manifest, styles, `<div class="air">${depths.join('')}</div>`);
  }

  protected override run() {
    if (this.hasAttribute('on-air')) return;
    for (const [place, { seconds, wind }] of DEPTHS.entries()) {
      const depth = this.all('svg')[place]!;
      swing(depth, { translate: `${-wind}px 0` }, { translate: `${wind}px 0` }, ROUND, 0.1 * place);
      for (const [i, sheet] of [...depth.children].entries()) fall(sheet, 100 * place + i, 1000 * seconds, wind);
    }
  }

  /** It begins with single flakes and grows dense; it ends the same way. */
  protected override enter(): Animation[] {
    return this.all('path').map((sheet, i) =>
      sheet.animate([{ opacity: 0, offset: 0 }], { duration: 400, delay: 1500 * chance(i, 6), fill: 'backwards' }),
    );
  }

  protected override leave(from: Standpoints): Animation[] {
    return this.all('path').map((sheet, i) =>
      sheet.animate([{ opacity: from.get(sheet)?.opacity, offset: 0 }, { opacity: 0 }], {
        duration: 400,
        delay: 900 * chance(i, 6),
        fill: 'both',
      }),
    );
  }
}

/** Discs all over the picture, and again above it, so that a sheet can fall without end. */
function flakes({ flakes, size, wind }: Depth, sheet: number): string {
  return Array.from({ length: flakes }, (_, i) => {
    const own = 100 * sheet + i;
    const radius = (size * (0.8 + 0.5 * chance(own, 0))) / 2;
    const x = (1920 + 3 * wind) * chance(own, 1) - 1.5 * wind;
    const y = 1080 * chance(own, 2);
    return [y, y - 1080].map((y) => disc(x, y, radius)).join('');
  }).join('');
}

function disc(x: number, y: number, r: number): string {
  const [left, down, radius] = [x - r, y, r].map((it) => it.toFixed(1));
  const half = `a${radius} ${radius} 0 0 1`;
  return `M${left} ${down}${half} ${(2 * r).toFixed(1)} 0${half} ${(-2 * r).toFixed(1)} 0`;
}

function fall(sheet: Element, own: number, time: number, wind: number) {
  const round = time * (0.8 + 0.4 * chance(own, 3));
  const way = moments(16, (part) => {
    const sway = 0.2 * wind * Math.sin(2 * Math.PI * (2 * part + chance(own, 4)));
    return { translate: `${sway.toFixed(1)}px ${1080 * part}px` };
  });
  endless(sheet, way, round, round * chance(own, 5));
}
