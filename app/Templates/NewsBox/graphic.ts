/*
 * Supplies only markup and styles, and leaves all behaviour to the base class. The key takes f2,
 * the headline f0 and the text f1; only the last two carry `data-wrap`.
 */
import { Graphic } from '../../graphics/Graphic.ts';
import styles from './graphic.css?inline';
import manifest from './NewsBox.ograf.json';

/** A short report beside the picture. */
export default class NewsBox extends Graphic {
  constructor() {
    super(
      manifest,
      styles,
      `<div class="stand">
        <div class="plate">
          <div class="key"><span data-field="f2" data-fit="470"></span><i class="spark"></i></div>
          <div class="headline move" data-field="f0" data-wrap data-fit="536 3 38"></div>
          <div class="text move" data-field="f1" data-wrap data-fit="536 7 26"></div>
        </div>
      </div>`,
    );
  }
}
