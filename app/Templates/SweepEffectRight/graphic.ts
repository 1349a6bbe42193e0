/*
 * Gives Sweep its own manifest and the direction right.
 */
import { Sweep } from '../../graphics/Sweep.ts';
import manifest from './SweepEffectRight.ograf.json';

export default class SweepRight extends Sweep {
  constructor() {
    super(manifest, 'right');
  }
}
