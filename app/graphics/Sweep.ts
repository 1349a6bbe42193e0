import { Graphic, type Manifest } from './Graphic.ts';
import { LAND, type Standpoints } from './motion.ts';
import styles from './sweep.css?inline';
import { tone } from './tones.ts';

type Way = 'left' | 'right' | 'up' | 'down';

const ROWS = { left: 6, right: 6, up: 10, down: 10 };
/** How far accent and primary look out of the ground, at both ends of a row. */
const [ACCENT, PRIMARY] = [110, 200];
/** Behind the first row, so that the ends stand on a quarter circle. */
const LAST_BEHIND_MS = 300;
/** What is told to leave before it has covered the picture does so first, and for long enough to cut. */
const [COVER_MS, CUT_MS] = [500, 500];
const LEAVE_MS = 760;

/**
 * Carries one picture over into the next: plates in formation cover it, then they open it again. Together they have the
 * round corner that each of them has.
 */
export abstract class Sweep extends Graphic {
  /** From the middle of the picture to where nothing is seen of a row any more. */
  private readonly outside: number;

  constructor(manifest: Manifest, way: Way) {
    const [along, across] = way === 'up' || way === 'down' ? [1080, 1920] : [1920, 1080];
    const height = across / ROWS[way];
    const length = along + 2 * (height + ACCENT + PRIMARY);
    const rows = Array.from({ length: ROWS[way] }, (_, i) => {
      const place = `left: ${(along - length) / 2}px; top: ${i * height}px`;
      return `<svg class="row" style="${place}" width="${length}" height="${height + 1}">${bars(length, height, i / ROWS[way])}</svg>`;
    });
    super(
      manifest,
      styles,
      `<div class="${way}" style="width: ${along}px; height: ${across}px">${rows.join('')}</div>
      <img class="logo" alt="" hidden>`,
    );
    this.outside = (along + length) / 2;
  }

  protected override enter(): Animation[] {
    const arrival = { duration: 360, delay: 640, easing: LAND, fill: 'backwards' } as const;
    const logo = this.find('.logo').animate([{ opacity: 0, translate: '-90px 0', offset: 0 }], arrival);
    const rows = this.all('.row').map((row, i, rows) =>
      row.animate([{ translate: `${-this.outside}px 0`, offset: 0 }], {
        duration: 820,
        delay: behind(i, rows.length),
        easing: 'cubic-bezier(.45,.05,.2,1)',
        fill: 'backwards',
      }),
    );
    return [...rows, logo];
  }

  protected override leave(from: Standpoints): Animation[] {
    const rows = this.all('.row');
    const covers = rows.every((row) => from.get(row)?.translate === 'none');
    const [cover, cut] = covers ? [0, 0] : [COVER_MS, CUT_MS];
    const logo = this.find('.logo');
    const lift = logo.animate([{ ...from.get(logo), offset: 0 }, { opacity: 0 }], { duration: 180, fill: 'both' });
    const moves = rows.map((row, i) => {
      const opens = cover + cut + behind(i, rows.length);
      const duration = opens + LEAVE_MS;
      const frames = [
        { ...from.get(row), offset: 0, easing: 'cubic-bezier(.3,.3,.2,1)' },
        { translate: '0 0', offset: cover / duration },
        { translate: '0 0', offset: opens / duration, easing: 'cubic-bezier(.7,0,.6,.95)' },
        { translate: `${this.outside}px 0` },
      ];
      return row.animate(frames, { duration, fill: 'both' });
    });
    return [...moves, lift];
  }
}

function behind(row: number, rows: number): number {
  return LAST_BEHIND_MS * (1 - Math.sqrt(1 - ((row + 0.5) / rows) ** 2));
}

/** The covered picture has a tone for each row: one flat ground would look like a fault. */
function bars(length: number, height: number, part: number): string {
  return [
    bar('var(--accent)', 0, length, height),
    bar('var(--primary)', ACCENT, length, height),
    bar(tone(part * 0.45), ACCENT + PRIMARY, length, height),
  ].join('');
}

/** Both ends are round by the full height, the one in front outwards, the one behind inwards. */
function bar(colour: string, inset: number, length: number, height: number): string {
  const [end, round] = [length - inset, `${height} ${height} 0 0`];
  return `<path fill="${colour}" d="M${inset + height} 0H${end}a${round} 1-${height} ${height}v1H${inset}v-1a${round} 0 ${height}-${height}z"/>`;
}
