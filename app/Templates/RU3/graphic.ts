/*
 * Sets two texts on one plate, f0 above f1, beside a key. Markup, styles and manifest go to
 * Graphic in the constructor; there is no run here, since neither field needs code of its own.
 */
import { Graphic } from '../../graphics/Graphic.ts';
import styles from './graphic.css?inline';
import manifest from './RU3.ograf.json';

/** The lower third: who is speaking. */
export default class LowerThird extends Graphic {
  constructor() {
    super(
      manifest,
      styles,
      `<div class="stand">
        <div class="plate">
          <div class="key"><i class="spark"></i></div>
          <div class="words">
            <div class="name move" data-field="f0" data-fit="1100 2 44"></div>
            <div class="title move" data-field="f1" data-fit="1100 2"></div>
          </div>
        </div>
      </div>`,
    );
  }
}
