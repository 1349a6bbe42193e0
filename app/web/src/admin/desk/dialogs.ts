export { closeDialog, openDialog } from '../../scripts/page.ts';

/** A press beside a dialog closes it. A selection that only ends there doesn't. */
export function closeByBackdrop(): void {
  let pressed: EventTarget | null = null;
  document.addEventListener('pointerdown', ({ target }) => {
    pressed = target;
  });
  document.addEventListener('click', ({ target }) => {
    if (target instanceof HTMLDialogElement && target === pressed) target.close();
  });
}
