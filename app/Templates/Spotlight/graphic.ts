/*
 * Lays out a quotation (f0) above a line with a name (f1) and a title (f2), next to a key with two
 * marks. It is markup only: the constructor passes it to Graphic, and the data attributes say
 * which field goes where and how it is to fit.
 */
import { Graphic } from '../../graphics/Graphic.ts';
import styles from './graphic.css?inline';
import manifest from './Spotlight.ograf.json';

/** A quotation and who said it. */
export default class Spotlight extends Graphic {
  constructor() {
    super(
      manifest,
      styles,
      `<div class="stand">
        <div class="plate">
          <div class="key"><i class="mark"></i><i class="mark"></i><i class="spark"></i></div>
          <div class="words">
            <div class="quotation move" data-field="f0" data-wrap data-fit="1160 5 46"></div>
            <div class="speaker">
              <span class="name move" data-field="f1" data-fit="1160 2"></span>
              <span class="title move" data-field="f2" data-fit="1160"></span>
            </div>
          </div>
        </div>
      </div>`,
    );
  }
}
