import { WINDOW_HELD } from '../../shared/desktop.ts';

/**
 * Holds back a window that is being closed while `lossOf` says what would be lost with it. A plain browser then asks by
 * itself. The desktop refuses that question, which would stop the page while it stands there, and says so: then `ask`
 * puts it into the page, with the way out.
 */
export function holdWindow(lossOf: () => string, ask: (loss: string, close: () => void) => void): void {
  let isLeaving = false;
  const close = () => {
    isLeaving = true;
    window.close(); // the browser asks the page before this returns
    isLeaving = false;
  };
  window.addEventListener('beforeunload', (event) => {
    if (lossOf() && !isLeaving) event.preventDefault();
  });
  window.addEventListener(WINDOW_HELD, () => {
    const loss = lossOf();
    if (loss) ask(loss, close);
  });
}
