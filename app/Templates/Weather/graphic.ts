import { Graphic } from '../../graphics/Graphic.ts';
import styles from './graphic.css?inline';
import { drawSky } from './sky.ts';
import manifest from './weather.ograf.json';

/** Place, temperature and sky. */
export default class Weather extends Graphic {
  constructor() {
    super(
      manifest,
      styles,
      `<div class="stand">
        <div class="plate">
          <div class="key"><div class="sky move" data-run="f2"></div><i class="spark"></i></div>
          <div class="temperature move" data-field="f1" data-fit="300"></div>
          <div class="words">
            <div class="place move" data-field="f0" data-fit="700 2"></div>
            <div class="note move" data-field="f3" data-fit="700 2"></div>
          </div>
        </div>
      </div>`,
    );
  }

  protected override run(isNew: (field: string) => boolean) {
    if (isNew('f2')) drawSky(this.find('.sky'), this.text('f2'));
  }
}
