import { Graphic } from '../../graphics/Graphic.ts';
import styles from './graphic.css?inline';
import manifest from './RU3-2Row.ograf.json';

/** The lower third on two plates: the name above, its title on the station's colour. */
export default class LowerThirdTwoRows extends Graphic {
  constructor() {
    super(
      manifest,
      styles,
      `<div class="stand">
        <div class="plate upper">
          <div class="key"><i class="spark"></i></div>
          <div class="name move" data-field="f0" data-fit="1100 2 44"></div>
        </div>
        <div class="plate lower" data-after="110">
          <div class="title move" data-field="f1" data-fit="1100 2"></div>
          <i class="spark"></i>
        </div>
      </div>`,
    );
  }
}
