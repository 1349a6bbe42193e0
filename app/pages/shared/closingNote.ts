import { desktop } from './desktop.ts';
import { holdWindow } from './holdWindow.ts';
import { note, unsay } from './notices.ts';

/** Holds back the window while something would be lost with it, and says so at the foot for as long as it is true. */
export function holdWithNote(lossOf: () => string, stores: readonly { subscribe(look: () => void): unknown }[]): void {
  let said = '';
  holdWindow(lossOf, (loss, close) => {
    if (!desktop) return; // a plain browser has asked by itself
    said = loss;
    note(loss, { label: 'Close all the same', run: close });
  });
  const look = () => {
    if (!said || said === lossOf()) return;
    unsay(said);
    said = '';
  };
  for (const store of stores) store.subscribe(look);
}
