import { note } from '../../controller/state/desk.ts';
import { holdWindow } from '../../shared/holdWindow.ts';
import { isSounding } from '../model/tracks.ts';
import { player } from './player.ts';

/** A track needs no window, the next one does. */
const lossOf = () =>
  isSounding(player.get().now) ? 'Without this window the music ends with the track that plays now.' : '';

export function askBeforeClosing(): void {
  holdWindow(lossOf, (loss, close) => note(loss, { label: 'Close all the same', run: close }));
}
