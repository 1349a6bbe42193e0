/*
 * Gives the base class one fixed piece of markup and adds no behaviour of its own: f1 goes into
 * the key, and f0 into the text next to it.
 */
import { Graphic } from '../../graphics/Graphic.ts';
import styles from './graphic.css?inline';
import manifest from './Headline.ograf.json';

/** One sentence across the picture. */
export default class Headline extends Graphic {
  constructor() {
    super(
      manifest,
      styles,
      `<div class="stand wide">
        <div class="plate">
          <div class="key"><span data-field="f1" data-fit="230"></span><i class="spark"></i></div>
          <div class="text move" data-field="f0" data-fit="-84 2 34"></div>
        </div>
      </div>`,
    );
  }
}
