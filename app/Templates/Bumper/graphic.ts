import { Graphic } from '../../graphics/Graphic.ts';
import { depart, land, type Standpoints } from '../../graphics/motion.ts';
import styles from './graphic.css?inline';
import manifest from './manifest.ograf.json';

/** From the corner to the far end of the picture. */
const REACH = Math.ceil(Math.hypot(1920, 1080));
const SWEEP = 'cubic-bezier(.5,0,.2,1)';

/** A short sting: three discs sweep over the picture, and it comes back out of the same corner. */
export default class Bumper extends Graphic {
  constructor() {
    super(
      manifest,
      styles,
      `<div class="sweep accent"></div>
      <div class="sweep primary"></div>
      <div class="sweep ground">
        <div class="words">
          <div class="subtitle move" data-field="f1" data-fit="1500"></div>
          <div class="title move" data-field="f0" data-fit="1728 3 110"></div>
        </div>
      </div>`,
    );
  }

  protected override enter(): Animation[] {
    return [
      ...this.all('.sweep').map((disc, i) =>
        disc.animate([{ clipPath: discOf(0) }, { clipPath: discOf(REACH) }], {
          duration: 820,
          delay: i * 110,
          easing: SWEEP,
          fill: 'both',
        }),
      ),
      ...land(this.all('.move'), 900, 420),
    ];
  }

  protected override leave(from: Standpoints): Animation[] {
    return [
      ...this.all('.sweep')
        .reverse()
        .map((disc, i) =>
          disc.animate(
            from.has(disc)
              ? [{ clipPath: from.get(disc)!.clipPath as string }, { clipPath: discOf(0) }]
              : [{ clipPath: openingOf(0) }, { clipPath: openingOf(REACH) }],
            {
              duration: 760,
              delay: i * 110,
              easing: SWEEP,
              fill: 'both',
            },
          ),
        ),
      ...depart(this.all('.move'), 420, from),
    ];
  }
}

function discOf(radius: number): string {
  return `circle(${radius}px at 0 0)`;
}

/** The whole picture but a quarter disc in its corner. */
function openingOf(radius: number): string {
  return `path(evenodd, "M0 0H1920V1080H0ZM0 0H${radius}A${radius} ${radius} 0 0 1 0 ${radius}Z")`;
}
