const dialogOf = (id: string) => document.getElementById(id) as HTMLDialogElement | null;

export function openDialog(id: string): void {
  const dialog = dialogOf(id);
  if (!dialog?.open) dialog?.showModal();
}

export const closeDialog = (id: string) => dialogOf(id)?.close();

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
