/*
 * Gives Sweep its own manifest and the direction left.
 */
import { Sweep } from '../../graphics/Sweep.ts';
import manifest from './SweepEffect.ograf.json';

export default class SweepLeft extends Sweep {
  constructor() {
    super(manifest, 'left');
  }
}
