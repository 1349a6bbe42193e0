import { holdWithNote } from '../../shared/closingNote.ts';
import { commandKeyOf } from '../../shared/commandKey.ts';
import { tellLoss } from '../../shared/losses.ts';
import { isOnAir, isSounding } from '../model/tracks.ts';
import { player } from './player.ts';

/** Whether a key is held that loads the page again, which finds the music as it is. F5 doesn't everywhere. */
let isReloading = false;

/** On an output a track needs no window, the next one does. */
function lossOf(): string {
  const { now } = player.get();
  if (!isSounding(now) || isReloading) return '';
  return `Without this window the music ends${isOnAir(now) ? ' with the track that plays now' : ''}.`;
}

export function askBeforeClosing(): void {
  window.addEventListener('keydown', (event) => {
    const key = commandKeyOf(event).toLowerCase();
    isReloading = key === 'f5' || (key === 'r' && (event.ctrlKey || event.metaKey));
  });
  window.addEventListener('keyup', () => {
    isReloading = false;
  });
  holdWithNote(lossOf, [player]);
  // The controller knows by itself what is on air.
  tellLoss(() => (isOnAir(player.get().now) ? '' : lossOf()), [player]);
}
