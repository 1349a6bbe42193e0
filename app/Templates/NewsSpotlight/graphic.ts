/*
 * Puts three fields on a single plate, f0 as the figure, f1 as the text and f2 as the source, and
 * leaves the rest to the base class. Only the text carries `data-wrap`.
 */
import { NewsGraphic } from '../../graphics/NewsGraphic.ts';
import styles from './graphic.css?inline';
import manifest from './manifest.ograf.json';

/** One figure and what it says. */
export default class NewsSpotlight extends NewsGraphic {
  constructor() {
    super(
      manifest,
      styles,
      `<div class="stand">
        <div class="plate">
          <i class="spark"></i>
          <div class="figure move" data-field="f0" data-fit="590 1.2 72"></div>
          <div class="text move" data-field="f1" data-wrap data-fit="420 3 30"></div>
          <div class="source move" data-field="f2" data-fit="300"></div>
        </div>
      </div>`,
    );
  }
}
