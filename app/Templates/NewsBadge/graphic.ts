import { endless } from '../../graphics/endless.ts';
import { NewsGraphic } from '../../graphics/NewsGraphic.ts';
import styles from './graphic.css?inline';
import manifest from './manifest.ograf.json';

/** Where a live picture comes from. Rings leave its corner, as from a transmitter. */
export default class NewsBadge extends NewsGraphic {
  constructor() {
    super(
      manifest,
      styles,
      `<div class="stand">
        <div class="plate">
          <div class="key">
            <i class="air mark" data-run="air"></i>
            <span class="move" data-field="f0" data-fit="260"></span>
            <i class="spark"></i>
          </div>
          <span class="place move" data-field="f1" data-fit="860"></span>
        </div>
      </div>`,
    );
  }

  protected override run() {
    const air = this.find('.air');
    if (air.childElementCount) return;
    // One disc runs after the other: what is seen of the first is a ring.
    for (const start of [0, 0.2]) {
      const disc = air.appendChild(document.createElement('i'));
      const grown = { scale: 1, offset: start + 0.5 };
      endless(
        disc,
        [{ scale: 0 }, { scale: 0, offset: start, easing: 'cubic-bezier(.2,.3,.6,1)' }, grown, { scale: 1 }],
        2600,
      );
    }
  }
}
