import { endless } from '../../graphics/endless.ts';
import { NewsGraphic } from '../../graphics/NewsGraphic.ts';
import styles from './graphic.css?inline';
import manifest from './manifest.ograf.json';

/** Where a live picture comes from. Rings leave the corner, as from a transmitter. */
export default class NewsBadge extends NewsGraphic {
  constructor() {
    super(
      manifest,
      styles,
      `<div class="stand">
        <div class="plate">
          <div class="key">
            <i class="air" data-run="air"></i>
            <span class="move" data-field="f0" data-fit="260"></span>
            <i class="spark"></i>
          </div>
          <span class="place move" data-field="f1" data-fit="560"></span>
        </div>
      </div>`,
    );
  }

  protected override run() {
    const air = this.find('.air');
    if (air.childElementCount) return;
    for (const at of [0, 1200]) {
      const ring = air.appendChild(document.createElement('i'));
      endless(ring, { scale: [0, 1], opacity: [0.9, 0.9, 0] }, 2400, at);
    }
  }
}
