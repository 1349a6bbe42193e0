import { holdWithNote } from '../../shared/closingNote.ts';
import { desk } from './desk.ts';
import { isAnythingOnAir, outputs } from './devices/outputs.ts';
import { uploads } from './media/uploads.ts';

/** What would be lost with this window; empty when nothing is. */
function lossOf(): string {
  // Without a controller nobody takes anything out, and the desktop ends its outputs with its window.
  if (isAnythingOnAir() && desk.get().connected) return 'Something is on air. Closing this window ends the outputs.';
  return uploads.get().list.length ? 'Files are still being uploaded. Closing this window ends that.' : '';
}

export const askBeforeClosing = () => holdWithNote(lossOf, [desk, outputs, uploads]);
