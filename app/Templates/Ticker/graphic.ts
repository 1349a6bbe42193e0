/*
 * Runs the items of f0 as a crawl beside a key that holds the text of f1. The key is a plain
 * field; run starts the crawl, and only when f0 is new, so another text in the key doesn't begin
 * the news again.
 */
import { crawl } from '../../graphics/crawl.ts';
import { Graphic } from '../../graphics/Graphic.ts';
import { itemsOf } from '../../graphics/items.ts';
import styles from './graphic.css?inline';
import manifest from './Ticker.ograf.json';

/** News that run along the lower edge. */
export default class Ticker extends Graphic {
  constructor() {
    super(
      manifest,
      styles,
      `<div class="stand wide">
        <div class="plate">
          <div class="key"><span data-field="f1" data-fit="230"></span><i class="spark"></i></div>
          <div class="crawl"><ul class="move" data-run="f0"></ul></div>
        </div>
      </div>`,
    );
  }

  protected override run(isNew: (field: string) => boolean) {
    if (isNew('f0')) crawl(this.find('ul'), itemsOf(this.text('f0')));
  }
}
