import background from './background.css?inline';
import { Graphic, type Manifest } from './Graphic.ts';
import { tone } from './tones.ts';

/**
 * A moving picture that fills the frame behind everything else. The picture is there from the beginning; its pieces are
 * set off when it goes on air.
 */
export abstract class Background extends Graphic {
  constructor(manifest: Manifest, picture: string, styles = '') {
    super(
      manifest,
      background + styles,
      `<div class="plate full" style="--plate: ${tone(0)}"><div class="picture">${picture}</div></div>`,
    );
  }

  protected setOff() {}

  protected override run(_isNew: (field: string) => boolean) {
    if (!this.hasAttribute('on-air')) this.setOff();
  }
}

/** A drawing as large as the frame. */
export function drawing(shapes: string[]): string {
  return `<svg viewBox="0 0 1920 1080">${shapes.join('')}</svg>`;
}
