/*
 * Stacks f0 as the name over f1 as the title on one plate, and adds no behaviour to the base
 * class. Its stylesheet is also used by the variant with a code.
 */
import { Graphic } from '../../graphics/Graphic.ts';
import styles from './graphic.css?inline';
import manifest from './RU3-Solid.ograf.json';

/** The lower third on one plate of the station's colour. */
export default class SolidLowerThird extends Graphic {
  constructor() {
    super(
      manifest,
      styles,
      `<div class="stand">
        <div class="plate">
          <i class="spark"></i>
          <div class="words">
            <div class="name move" data-field="f0" data-fit="1100 2 44"></div>
            <div class="title move" data-field="f1" data-fit="1100 2"></div>
          </div>
        </div>
      </div>`,
    );
  }
}
