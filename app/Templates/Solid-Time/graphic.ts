/*
 * Shows a running time of day beside a fitted text. The text in f0 is marked as a plain field,
 * while the digits are marked data-run and filled by run, which hands them to showTimeOfDay with
 * the zone of f1.
 */
import { Graphic } from '../../graphics/Graphic.ts';
import { showTimeOfDay } from '../../graphics/timeOfDay.ts';
import styles from './graphic.css?inline';
import manifest from './Solid-Time.ograf.json';

/** The time of day, large, on one plate of the station's colour. */
export default class SolidTime extends Graphic {
  constructor() {
    super(
      manifest,
      styles,
      `<div class="stand">
        <div class="plate">
          <i class="spark"></i>
          <span class="time digits move" data-run="f1"></span>
          <span class="place move" data-field="f0" data-fit="420"></span>
        </div>
      </div>`,
    );
  }

  protected override run(isNew: (field: string) => boolean) {
    // A change of f0 alone doesn't set up the digits again.
    if (isNew('f1')) showTimeOfDay(this.find('.time'), this.zone('f1'));
  }
}
