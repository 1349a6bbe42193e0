import { desktop } from '../../shared/desktop.ts';
import { holdWindow } from '../../shared/holdWindow.ts';
import { OUTPUTS } from '../model/air.ts';
import { desk, note } from './desk.ts';
import { openMicrophones, outputs } from './outputs.ts';
import { uploads } from './uploads.ts';

/** What would be lost with this window; empty when nothing is. */
function lossOf(): string {
  const { air, connected, music } = desk.get();
  const isHeard = OUTPUTS.some((output) => music[output] || openMicrophones(outputs.get(), output));
  // Without a controller nobody takes anything out, and the desktop ends its outputs with its window.
  if ((air.size || isHeard) && connected) return 'Something is on air. Closing this window ends the outputs.';
  return uploads.get().list.length ? 'Files are still being uploaded. Closing this window ends that.' : '';
}

export function askBeforeClosing(): void {
  holdWindow(lossOf, (loss, close) => {
    if (desktop) note(loss, { label: 'Close all the same', run: close });
  });
}
