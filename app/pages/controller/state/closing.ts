import type { FilmsUnderWay } from '../../../shared/exports.ts';
import { get } from '../../shared/api.ts';
import { holdWithNote } from '../../shared/closingNote.ts';
import { desktop } from '../../shared/desktop.ts';
import { keepLooking } from '../../shared/keepLooking.ts';
import { followLosses, losses } from '../../shared/losses.ts';
import { createStore } from '../../shared/store.ts';
import { desk } from './desk.ts';
import { isAnythingOnAir, outputs } from './devices/outputs.ts';
import { uploads } from './media/uploads.ts';

const LOOK_MS = 1000;

/** Films that this desktop makes. They need no window, so none of them tells. */
const films = createStore<FilmsUnderWay>({ underWay: 0 });

/** What would be lost with this window, and with the desktop, which ends with it; empty when nothing is. */
function lossOf(): string {
  // Without a controller nobody takes anything out, and the desktop ends its outputs with its window.
  const isOnAir = isAnythingOnAir() && desk.get().connected;
  return [
    isOnAir && 'A show is under way. Closing this window ends the outputs.',
    uploads.get().list.length > 0 && 'Files are still being uploaded. Closing this window ends that.',
    films.get().underWay > 0 && 'A film is being made. Closing this window ends that.',
    ...losses.get().told.values(),
  ]
    .filter(Boolean)
    .join(' ');
}

export function askBeforeClosing(): void {
  holdWithNote(lossOf, [desk, outputs, uploads, films, losses]);
  if (!desktop) return;
  followLosses();
  keepLooking(async () => films.set(await get<FilmsUnderWay>('/api/record-progress')), LOOK_MS);
}
