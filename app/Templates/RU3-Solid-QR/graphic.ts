/*
 * Sets a plate with a code before the plate with name and title, and draws the code from f2 in
 * `run`. The texts are left to the base class.
 */
import { Graphic } from '../../graphics/Graphic.ts';
import { showQrCode } from '../../graphics/showQrCode.ts';
import solid from '../RU3-Solid/graphic.css?inline';
import styles from './graphic.css?inline';
import manifest from './RU3-Solid-QR.ograf.json';

/** The lower third on one plate of the station's colour, beside a code that leads to more. */
export default class SolidLowerThirdWithCode extends Graphic {
  /**
   * The shared styles come first, so that at equal weight this graphic's own rules win.
   */
  constructor() {
    super(
      manifest,
      solid + styles,
      `<div class="stand">
        <div class="plate code"><i class="spark"></i><div class="upright" data-run="f2"></div></div>
        <div class="plate" data-after="110">
          <i class="spark"></i>
          <div class="words">
            <div class="name move" data-field="f0" data-fit="1000 2 44"></div>
            <div class="title move" data-field="f1" data-fit="1000 2"></div>
          </div>
        </div>
      </div>`,
    );
  }

  protected override run(isNew: (field: string) => boolean) {
    // The inner element is meant, not the plate, which also holds the spark.
    if (isNew('f2')) showQrCode(this.find('.code [data-run]'), this.text('f2'));
  }
}
