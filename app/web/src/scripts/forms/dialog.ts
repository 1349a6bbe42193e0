import { holdPage } from '../holdPage.ts';

let closeOpenDialog = () => {};

/** Puts a question in front of the page, which waits for its answer. Returns what takes it away again. */
export function openDialog(id: string, markup: string): { dialog: HTMLElement; close(): void } {
  closeOpenDialog();
  const dialog = document.createElement('div');
  dialog.id = id;
  dialog.className = 'veil';
  dialog.innerHTML = markup;
  document.body.append(dialog);
  const release = holdPage(dialog);

  const close = () => {
    dialog.remove();
    release();
    closeOpenDialog = () => {};
  };
  closeOpenDialog = close;
  return { dialog, close };
}
