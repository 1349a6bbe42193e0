/*
 * Shows two lines of text above a code. The texts are plain fields of the base class, but f2 is
 * marked `data-run`, as `run` turns it into the code.
 */
import { Graphic } from '../../graphics/Graphic.ts';
import { showQrCode } from '../../graphics/showQrCode.ts';
import styles from './graphic.css?inline';
import manifest from './QR-Barcode.ograf.json';

/** A code for telephones, and what it is for. */
export default class QrCode extends Graphic {
  constructor() {
    super(
      manifest,
      styles,
      `<div class="stand">
        <div class="plate">
          <div class="headline move" data-field="f0" data-fit="314 3 32"></div>
          <div class="text move" data-field="f1" data-fit="314 3"></div>
          <div class="code upright" data-run="f2"></div>
          <i class="spark"></i>
        </div>
      </div>`,
    );
  }

  protected override run(isNew: (field: string) => boolean) {
    // The code is drawn again only when its own content is new, not when just a text changes.
    if (isNew('f2')) showQrCode(this.find('.code'), this.text('f2'));
  }
}
