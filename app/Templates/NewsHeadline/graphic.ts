/*
 * Sets two plates one after the other in the markup and adds no behaviour to the base class. The
 * first takes f1 and carries `data-after`, the second takes f0, so field numbers don't follow the
 * order here.
 */
import { NewsGraphic } from '../../graphics/NewsGraphic.ts';
import styles from './graphic.css?inline';
import manifest from './manifest.ograf.json';

/** The main story: its label stands on the plate. */
export default class NewsHeadline extends NewsGraphic {
  constructor() {
    super(
      manifest,
      styles,
      `<div class="stand wide">
        <div class="plate label" data-after="120">
          <span class="move" data-field="f1" data-fit="1200"></span>
          <i class="spark"></i>
        </div>
        <div class="plate main">
          <div class="text move" data-field="f0" data-fit="-120 1.75 44"></div>
          <i class="spark"></i>
        </div>
      </div>`,
    );
  }
}
