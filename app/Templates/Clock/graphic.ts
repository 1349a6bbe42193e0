/*
 * Shows the time of day and a hand that turns once in 60 seconds, both in the zone of f1. They are
 * set up again only when f1 is new; in between they run by themselves.
 */
import { empty, endless } from '../../graphics/endless.ts';
import { Graphic } from '../../graphics/Graphic.ts';
import { secondsOfDay, showTimeOfDay } from '../../graphics/timeOfDay.ts';
import manifest from './clock.ograf.json';
import styles from './graphic.css?inline';

/** The time of day. The quarter in its key fills once a minute. */
export default class Clock extends Graphic {
  constructor() {
    super(
      manifest,
      styles,
      `<div class="stand">
        <div class="plate">
          <div class="key"><i class="minute mark" data-run="f1"></i><i class="spark"></i></div>
          <span class="time digits move" data-run="f1"></span>
          <span class="place move" data-field="f0" data-fit="420"></span>
        </div>
      </div>`,
    );
  }

  protected override run(isNew: (field: string) => boolean) {
    if (!isNew('f1')) return;
    const zone = this.zone('f1');
    showTimeOfDay(this.find('.time'), zone);
    const minute = this.find('.minute');
    // Each new zone appends another hand, so the old one has to go first.
    empty(minute);
    const hand = minute.appendChild(document.createElement('i'));
    // Begins where the minute stands: 20 seconds past it gives 20,000 of the 60,000 ms.
    endless(hand, { rotate: ['-91deg', '0deg'] }, 60_000, (secondsOfDay(zone) % 60) * 1000);
  }
}
