import { holdWithNote } from '../../controller/state/closingNote.ts';
import { isSounding } from '../model/tracks.ts';
import { player } from './player.ts';

/** Whether the last key loads the page again, which finds the music as it is. */
let isReloading = false;

/** A track needs no window, the next one does. */
const lossOf = () =>
  isSounding(player.get().now) && !isReloading
    ? 'Without this window the music ends with the track that plays now.'
    : '';

export function askBeforeClosing(): void {
  window.addEventListener('keydown', ({ key, ctrlKey, metaKey }) => {
    isReloading = key === 'F5' || (key.toLowerCase() === 'r' && (ctrlKey || metaKey));
  });
  holdWithNote(lossOf, [player]);
}
