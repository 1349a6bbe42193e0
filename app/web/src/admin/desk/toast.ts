import { wordsOf } from '../../../../pages/shared/api.ts';
import { part } from './page.ts';

const SHOWN_MS = 4200;
/** Long ones stay as long as they are read. */
const READING_MS = 60;

let hiding: ReturnType<typeof setTimeout> | undefined;

/** Says something for a moment, also in front of a dialog. */
export function showToast(message: string, type?: 'error'): void {
  const toast = part('adminToast');
  clearTimeout(hiding);
  toast.textContent = message;
  toast.classList.toggle('error', type === 'error');
  toast.hidePopover();
  toast.showPopover();
  hiding = setTimeout(() => toast.hidePopover(), Math.max(SHOWN_MS, message.length * READING_MS));
}

export const showFailure = (error: unknown) => showToast(wordsOf(error), 'error');

/** Turns a key off while it works, and tells when that failed. */
export const working = (key: HTMLElement, work: () => Promise<unknown>): Promise<void> =>
  turnedOff(key as HTMLButtonElement, () => work().catch(showFailure));

/** A key that is off loses the focus; whoever has gone nowhere else gets back to it. */
export async function turnedOff(key: HTMLButtonElement, work: () => Promise<unknown>): Promise<void> {
  const hadFocus = key === document.activeElement;
  key.disabled = true;
  try {
    await work();
  } finally {
    key.disabled = false;
    if (hadFocus && document.activeElement === document.body) key.focus({ preventScroll: true });
  }
}
