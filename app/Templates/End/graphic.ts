/*
 * Lays out a full plate with three text fields, f1 above f0 and f2 apart from them, and hands it
 * to the base class. Its own `run` adds the rings to the sea.
 */
import { Graphic } from '../../graphics/Graphic.ts';
import { sendRings } from '../../graphics/rings.ts';
import manifest from './End.ograf.json';
import styles from './graphic.css?inline';

/** Thanks at the end: the sun has grown large, and its rings go home. */
export default class End extends Graphic {
  constructor() {
    super(
      manifest,
      styles,
      `<div class="plate full">
        <div class="sea" data-run="sea"></div>
        <div class="sun"></div>
        <i class="spark"></i>
        <img class="logo move" alt="" hidden>
        <div class="words">
          <div class="programme move" data-field="f1" data-fit="1100 2"></div>
          <div class="headline move" data-field="f0" data-wrap data-fit="1100 3 90"></div>
        </div>
        <div class="next move" data-field="f2" data-fit="980 2"></div>
      </div>`,
    );
  }

  protected override run() {
    const sea = this.find('.sea');
    // Rings are sent only into an empty sea, so a further run adds no second set. An element put
    // there in the markup would keep them away.
    if (!sea.childElementCount) sendRings(sea, 900 / 2220, 'reverse');
  }
}
