/*
 * Builds the functions that change single rows, all on top of one state setter. They go through
 * updater functions, so several changes in a row build on each other instead of on an old list.
 * Only an edited text field is also sent to the server; the other changes stay in the page.
 */
import type { Dispatch, SetStateAction } from 'react';
import { ask } from '../server.ts';
import type { ControllerRow, RenderTarget, RowFields } from './ControllerRow.ts';

/** What can be done to one row of a playlist. */
export function rowChanges(setRows: Dispatch<SetStateAction<ControllerRow[]>>) {
  // Copies the row that changes and keeps the other objects as they are; an unknown id changes no
  // row.
  const change = (id: string, changesOf: (row: ControllerRow) => Partial<ControllerRow>) =>
    setRows((rows) => rows.map((row) => (row.id === id ? { ...row, ...changesOf(row) } : row)));

  return {
    updateRowField(row: ControllerRow, key: keyof RowFields, value: string) {
      // Built from the row that is passed in, and put in place of the stored fields as a whole, so
      // callers must pass the row as last rendered.
      const fields = { ...row.fields, [key]: value };
      change(row.id, () => ({ fields }));
      postRow({ ...row, fields });
    },
    // Cuts to a whole number: "12.7" gives 12, and an empty or unreadable text gives 0.
    setRowDuration: (id: string, text: string) => change(id, () => ({ duration: Math.trunc(Number(text)) || 0 })),
    setRowPlacement: (id: string, placement: string) => change(id, () => ({ placement })),
    setRowRenderTarget: (id: string, renderTarget: RenderTarget) => change(id, () => ({ renderTarget })),
    toggleRowLinked: (id: string) => change(id, ({ isLinked }) => ({ isLinked: !isLinked })),
    toggleRowPlaying: (id: string) => change(id, ({ isPlaying }) => ({ isPlaying: !isPlaying })),
    copyAttributes: ({ duration, placement }: ControllerRow, id: string) => change(id, () => ({ duration, placement })),
    moveRow: (id: string, direction: 'up' | 'down') => setRows((rows) => moved(rows, id, direction)),
    deleteRow: (id: string) => setRows((rows) => rows.filter((row) => row.id !== id)),
  };
}

/** Nobody waits for the answer: the rundown on the server may have no such row. */
function postRow({ id, fields, template, placement, renderTarget, duration }: ControllerRow): void {
  const body = { id, fields, template, placement, renderTarget, duration };
  ask('/api/playlist/update', { body }).catch(() => {});
}

function moved(rows: ControllerRow[], id: string, direction: 'up' | 'down'): ControllerRow[] {
  const at = rows.findIndex((row) => row.id === id);
  const to = direction === 'up' ? at - 1 : at + 1;
  // Both reads are from the old array, so neither row is lost: B up in [A, B, C] goes through [A,
  // A, C] to [B, A, C]. The first row has nothing above it, and the same array comes back, which
  // spares a render.
  return rows[to] ? rows.with(at, rows[to]).with(to, rows[at]!) : rows;
}
