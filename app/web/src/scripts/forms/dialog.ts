let closeOpenDialog = () => {};

/** Puts a question in front of the page, which waits for its answer. Returns what takes it away again. */
export function openDialog(id: string, markup: string): { dialog: HTMLElement; close(): void } {
  closeOpenDialog();
  const pressed = document.activeElement as HTMLElement | null;
  const waiting = document.querySelectorAll<HTMLElement>('body > :not([inert])');
  const dialog = document.createElement('div');
  dialog.id = id;
  dialog.className = 'veil';
  dialog.innerHTML = markup;
  document.body.append(dialog);
  for (const part of waiting) part.inert = true;

  const close = () => {
    dialog.remove();
    for (const part of waiting) part.inert = false;
    pressed?.focus();
    closeOpenDialog = () => {};
  };
  closeOpenDialog = close;
  return { dialog, close };
}
