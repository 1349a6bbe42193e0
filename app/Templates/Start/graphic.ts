/*
 * Fills the whole picture with a sun, rings on the sea, two texts and a countdown. The texts are
 * plain fields; run looks after the two parts marked data-run, the sea and the countdown.
 */
import { countDownTo } from '../../graphics/countdown.ts';
import { Graphic } from '../../graphics/Graphic.ts';
import { sendRings } from '../../graphics/rings.ts';
import styles from './graphic.css?inline';
import manifest from './Start.ograf.json';

/** The programme begins soon: the sun comes up, and the time until then runs down. */
export default class Start extends Graphic {
  constructor() {
    super(
      manifest,
      styles,
      `<div class="plate full">
        <div class="sea" data-run="sea"></div>
        <div class="sun"><i class="spark"></i></div>
        <img class="logo move" alt="" hidden>
        <div class="words">
          <div class="programme move" data-field="f1" data-fit="900 2"></div>
          <div class="headline move" data-field="f0" data-wrap data-fit="900 2 80"></div>
        </div>
        <div class="countdown digits move" data-run="f2"></div>
      </div>`,
    );
  }

  protected override run(isNew: (field: string) => boolean) {
    const sea = this.find('.sea');
    // run can come again with new fields, so the rings are sent only into a sea that has no
    // children yet.
    if (!sea.childElementCount) sendRings(sea, 520 / 2220);
    // Only a new f2 sets the countdown up again; a changed headline doesn't touch it.
    if (isNew('f2')) countDownTo(this.find('.countdown'), this.text('f2'), this.zone(), this.ageOf('f2'));
  }
}
