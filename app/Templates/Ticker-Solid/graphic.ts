import { crawl } from '../../graphics/crawl.ts';
import { Graphic } from '../../graphics/Graphic.ts';
import { itemsOf } from '../../graphics/items.ts';
import styles from './graphic.css?inline';
import manifest from './Ticker-Solid.ograf.json';

/** News that run along the lower edge, on one plate of the station's colour. */
export default class SolidTicker extends Graphic {
  constructor() {
    super(
      manifest,
      styles,
      `<div class="stand wide">
        <div class="plate">
          <i class="spark"></i>
          <div class="crawl move"><ul data-run="f0"></ul></div>
        </div>
      </div>`,
    );
  }

  protected override run(isNew: (field: string) => boolean) {
    if (isNew('f0')) crawl(this.find('ul'), itemsOf(this.text('f0')));
  }
}
