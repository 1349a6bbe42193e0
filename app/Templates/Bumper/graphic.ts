import { Graphic } from '../../graphics/Graphic.ts';
import { land, type Standpoints } from '../../graphics/motion.ts';
import styles from './graphic.css?inline';
import manifest from './manifest.ograf.json';

/** How far each disc reaches from the corner: the upper ones stop earlier and leave the lower ones to be seen. */
const REACH = [Math.ceil(Math.hypot(1920, 1080)), 2060, 1910];
const SWEEP = 'cubic-bezier(.5,0,.2,1)';

/** A short sting: three discs sweep over the picture, and it comes back out of the same corner. */
export default class Bumper extends Graphic {
  constructor() {
    const discs = REACH.map((reach) => `<div class="disc" style="--reach: ${reach}px"></div>`);
    super(
      manifest,
      styles,
      `<div class="full">
        ${discs.join('')}
        <div class="words">
          <div class="subtitle move" data-field="f1" data-fit="1480"></div>
          <div class="title move" data-field="f0" data-wrap data-fit="1480 3 110"></div>
        </div>
      </div>`,
    );
  }

  protected override enter(): Animation[] {
    const discs = this.all('.disc').map((disc, i) => sweep(disc, [{ scale: 0 }, { scale: 1 }], i));
    return [...discs, ...land(this.all('.move'), 800, 560)];
  }

  /** A disc is all border: as that grows thinner, an opening grows in the corner. */
  protected override leave(from: Standpoints): Animation[] {
    const discs = this.all('.disc').map((disc, i, { length }) =>
      sweep(
        disc,
        [
          { ...from.get(disc), offset: 0 },
          { scale: 1, borderWidth: 0 },
        ],
        length - 1 - i,
      ),
    );
    return [...discs, ...this.all('.move').map((line) => fade(line, from.get(line)))];
  }
}

function sweep(disc: HTMLElement, frames: Keyframe[], place: number): Animation {
  return disc.animate(frames, { duration: 780, delay: place * 110, easing: SWEEP, fill: 'both' });
}

function fade(line: HTMLElement, from?: Keyframe): Animation {
  const gone = { translate: '-110px 0', opacity: 0 };
  return line.animate([{ ...from, offset: 0 }, gone], { duration: 240, easing: 'ease-in', fill: 'both' });
}
