import { Graphic } from '../../graphics/Graphic.ts';
import { depart, land, type Standpoints } from '../../graphics/motion.ts';
import styles from './graphic.css?inline';
import manifest from './manifest.ograf.json';

/** How far each disc reaches from the corner: the upper ones stop earlier and leave the lower ones to be seen. */
const REACH = [Math.ceil(Math.hypot(1920, 1080)), 2060, 1910];
const SWEEP = 'cubic-bezier(.5,0,.2,1)';

/** A short sting: three discs sweep over the picture, and it comes back out of the same corner. */
export default class Bumper extends Graphic {
  constructor() {
    super(
      manifest,
      styles,
      `<div class="disc accent"></div>
      <div class="disc primary"></div>
      <div class="disc ground">
        <div class="words">
          <div class="subtitle move" data-field="f1" data-fit="1480"></div>
          <div class="title move" data-field="f0" data-wrap data-fit="1480 3 110"></div>
        </div>
      </div>`,
    );
  }

  protected override enter(): Animation[] {
    const discs = this.all('.disc').map((disc, i) => sweep(disc, { clipPath: band(0, 0) }, band(0, REACH[i]!), i));
    return [...discs, ...land(this.all('.move'), 900, 420)];
  }

  protected override leave(from: Standpoints): Animation[] {
    const discs = this.all('.disc').map((disc, i, { length }) => {
      const whole = { clipPath: band(0, REACH[i]!) };
      return sweep(disc, from.get(disc) ?? whole, band(REACH[i]!, REACH[i]!), length - 1 - i);
    });
    return [...discs, ...depart(this.all('.move'), 420, from)];
  }
}

function sweep(disc: HTMLElement, from: Keyframe, to: string, place: number): Animation {
  const timing = { duration: 780, delay: place * 110, easing: SWEEP, fill: 'both' } as const;
  return disc.animate([{ clipPath: from.clipPath }, { clipPath: to }], timing);
}

/** What lies between two distances from the corner. */
function band(inner: number, outer: number): string {
  const quarter = (radius: number) => `M0 0H${radius}A${radius} ${radius} 0 0 1 0 ${radius}Z`;
  return `path(evenodd, "${quarter(outer)}${quarter(inner)}")`;
}
