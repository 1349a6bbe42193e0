/*
 * Shows a place, a temperature and a note as plain fields, and a drawn sky in the key. run deals
 * with the sky alone: when f2 is new, drawSky replaces the picture, through exchange on air and
 * directly otherwise.
 */
import { Graphic } from '../../graphics/Graphic.ts';
import { exchange } from '../../graphics/motion.ts';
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
          <div class="temperature move" data-field="f1" data-fit="380"></div>
          <div class="words">
            <div class="place move" data-field="f0" data-fit="800"></div>
            <div class="note move" data-field="f3" data-fit="800"></div>
          </div>
        </div>
      </div>`,
    );
  }

  protected override run(isNew: (field: string) => boolean, live: boolean) {
    if (!isNew('f2')) return;
    const sky = this.find('.sky');
    // The same drawing serves both ways; f2 is read when it is called.
    const draw = () => drawSky(sky, this.text('f2'));
    if (live) exchange(sky, draw);
    else draw();
  }
}
