import type { SimpleGraphic } from '../../shared/designer/simpleGraphic.ts';
import { SimpleElement } from './SimpleElement.ts';

/** Written in front of this module for each graphic. */
declare const DEFINITION: SimpleGraphic;

export default class TorvaCreatedGraphic extends SimpleElement {
  constructor() {
    super(DEFINITION);
  }
}
