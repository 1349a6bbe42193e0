export { closeDialog, openDialog } from '../../scripts/page.ts';

/** The dialog in which something was typed that isn't stored. */
let written: Element | null = null;

export const isDialogWritten = () => written !== null;

/** Escape closes a dialog as easily as a press beside it: neither takes along what was typed. */
const mayClose = () => !written || confirm('Discard what you have written?');

function followTyping(): void {
  document.addEventListener('input', ({ target }) => {
    const field = target as Element;
    if (field.matches('textarea, input:not([type=checkbox])')) written = field.closest('dialog');
  });
  document.addEventListener('close', () => (written = null), { capture: true });
  document.addEventListener('keydown', (event) => {
    if (event.key === 'Escape' && !mayClose()) event.preventDefault();
  });
}

/** A press beside a dialog closes it. A selection that only ends there doesn't. */
export function closeByBackdrop(): void {
  followTyping();
  let pressed: EventTarget | null = null;
  document.addEventListener('pointerdown', ({ target }) => {
    pressed = target;
  });
  document.addEventListener('click', ({ target }) => {
    if (target instanceof HTMLDialogElement && target === pressed && mayClose()) target.close();
  });
}
