/*
 * Gives Sweep its own manifest and the direction down.
 */
import { Sweep } from '../../graphics/Sweep.ts';
import manifest from './SweepEffectDown.ograf.json';

export default class SweepDown extends Sweep {
  constructor() {
    super(manifest, 'down');
  }
}
