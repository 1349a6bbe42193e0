/*
 * Gives Sweep its own manifest and the direction up.
 */
import { Sweep } from '../../graphics/Sweep.ts';
import manifest from './SweepEffectUp.ograf.json';

export default class SweepUp extends Sweep {
  constructor() {
    super(manifest, 'up');
  }
}
