import { readColours } from '../shared/graphicColours.ts';
import { defaults } from '../shared/newsSuitePalette.ts';
import { Graphic } from './Graphic.ts';

/** The News graphics share the palette of their rundown. */
export abstract class NewsGraphic extends Graphic {
  protected override get colours() {
    return readColours(this.data.newsSuitePalette ?? this.data.colors, defaults());
  }
}
