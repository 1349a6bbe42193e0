/*
 * Lays out a plate with a key, a logo that starts hidden and two lines of text bound to f0 and f1;
 * filling and moving them is left to Graphic, of which it overrides no method.
 */
import { Graphic } from '../../graphics/Graphic.ts';
import manifest from './bug.ograf.json';
import styles from './graphic.css?inline';

/** The station in the corner of the picture. */
export default class Bug extends Graphic {
  constructor() {
    super(
      manifest,
      styles,
      `<div class="stand">
        <div class="plate">
          <div class="key"><i class="spark"></i></div>
          <img class="logo move" alt="" hidden>
          <span class="station move" data-field="f0" data-fit="360"></span>
          <span class="note move" data-field="f1" data-fit="220"></span>
        </div>
      </div>`,
    );
  }
}
