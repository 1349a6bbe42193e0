/*
 * Builds a bar with a key, a list and a clock. The key is an ordinary field, while `run` fills the
 * other two itself.
 */
import { itemsOf } from '../../graphics/items.ts';
import { NewsGraphic } from '../../graphics/NewsGraphic.ts';
import { showTimeOfDay } from '../../graphics/timeOfDay.ts';
import { turn } from '../../graphics/turn.ts';
import styles from './graphic.css?inline';
import manifest from './manifest.ograf.json';

/** News along the lower edge, one after another, and the time. */
export default class NewsTicker extends NewsGraphic {
  constructor() {
    super(
      manifest,
      styles,
      `<div class="stand wide">
        <div class="plate">
          <div class="key"><span data-field="f1" data-fit="230"></span><i class="spark"></i></div>
          <ul class="move" data-run="f0"></ul>
          <span class="time digits move" data-run="time"></span>
        </div>
      </div>`,
    );
  }

  protected override run(isNew: (field: string) => boolean) {
    // The clock is started only while its element has no children, so later runs leave it alone.
    if (!this.find('.time').childElementCount) showTimeOfDay(this.find('.time'), this.zone());
    // A change to another field alone doesn't hand the list over again.
    if (isNew('f0')) turn(this.find('ul'), itemsOf(this.text('f0')));
  }
}
