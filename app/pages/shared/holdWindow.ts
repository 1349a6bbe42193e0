import { WINDOW_HELD } from '../../shared/desktop.ts';

/** The browser asks before a page is left while something would be lost with it. Gives back what ends that. */
export function askBeforeLeaving(isLost: () => boolean): () => void {
  const hold = (event: Event) => {
    if (isLost()) event.preventDefault();
  };
  window.addEventListener('beforeunload', hold);
  return () => window.removeEventListener('beforeunload', hold);
}

/** The key that closes a window although something is lost with it. */
export const CLOSE_ALL_THE_SAME = 'Close all the same';

/**
 * Holds back a window of the operator's while `lossOf` says what would be lost with it. The desktop refuses the
 * browser's question, which would stop the page while it stands there, and says so: then `ask` puts it into the page,
 * with the way out.
 */
export function holdWindow(lossOf: () => string, ask: (loss: string, close: () => void) => void): void {
  let isLeaving = false;
  const close = () => {
    isLeaving = true;
    window.close(); // the browser asks the page before this returns
    isLeaving = false;
  };
  askBeforeLeaving(() => lossOf() !== '' && !isLeaving);
  window.addEventListener(WINDOW_HELD, () => {
    const loss = lossOf();
    if (loss) ask(loss, close);
  });
}
