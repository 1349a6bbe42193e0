import { CLOSE_ALL_THE_SAME, holdWindow } from './holdWindow.ts';
import { foot, note, unsay } from './notices.ts';

/** Holds back the window while something would be lost with it, and says so at the foot for as long as it is true. */
export function holdWithNote(lossOf: () => string, stores: readonly { subscribe(look: () => void): unknown }[]): void {
  let said = '';
  let closeAllTheSame = () => {};
  const ask = (loss: string) => {
    said = loss;
    note(loss, { label: CLOSE_ALL_THE_SAME, run: closeAllTheSame });
  };
  holdWindow(lossOf, (loss, close) => {
    closeAllTheSame = close;
    ask(loss);
  });
  const look = () => {
    const loss = lossOf();
    if (!said || said === loss) return;
    const stands = foot.get().notice?.text === said;
    unsay(said);
    said = '';
    if (stands && loss) ask(loss);
  };
  for (const store of stores) store.subscribe(look);
}
