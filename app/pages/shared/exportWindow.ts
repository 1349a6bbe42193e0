import { openBeside } from './desktop.ts';

/** Without the # a browser would load the window anew that is open already. */
const ADDRESS = '/export-render.html#';
const ROW = 'torva-export-row';

/** Opens the window in which graphics become films, or the one that is there, on a row of the rundown. */
export function openExport(row: string | null): void {
  if (row) localStorage.setItem(ROW, row);
  openBeside(ADDRESS, 'torva-export');
}

/** Shows in that window what it was opened for, now and later. */
export function followExportedRow(show: (row: string) => void): void {
  const take = () => {
    const row = localStorage.getItem(ROW);
    localStorage.removeItem(ROW);
    if (row) show(row);
  };
  take();
  window.addEventListener('storage', take);
}
