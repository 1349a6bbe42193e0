/*
 * Shows a bar code made from f2 beside a headline and a text. The code is drawn again only when f2
 * is new, and enter animates the paths it finds at that moment, so run has to come first.
 */
import { Graphic } from '../../graphics/Graphic.ts';
import { LAND } from '../../graphics/motion.ts';
import { showBarCode } from '../../graphics/showBarCode.ts';
import manifest from './Barcode.ograf.json';
import styles from './graphic.css?inline';

/** A bar code, and what it is for. */
export default class Barcode extends Graphic {
  constructor() {
    super(
      manifest,
      styles,
      `<div class="stand">
        <div class="plate">
          <div class="key"><div class="bars upright" data-run="f2"></div><i class="spark"></i></div>
          <div class="words">
            <div class="headline move" data-field="f0" data-fit="700 2 34"></div>
            <div class="text move" data-field="f1" data-fit="700 2"></div>
          </div>
        </div>
      </div>`,
    );
  }

  protected override run(isNew: (field: string) => boolean) {
    if (isNew('f2')) showBarCode(this.find('.bars'), this.text('f2'), 880);
  }

  /** The bars grow in the order in which they are read. */
  protected override enter(): Animation[] {
    // The bars share 480 ms however many there are: of 40, the first starts at 120 ms and the last
    // at 588. The backwards fill keeps a bar flat while it waits.
    const bars = this.all('.bars path').map((bar, i, { length }) =>
      bar.animate([{ scale: '1 0', offset: 0 }], {
        duration: 420,
        delay: 120 + (480 * i) / length,
        easing: LAND,
        fill: 'backwards',
      }),
    );
    return [...super.enter(), ...bars];
  }
}
