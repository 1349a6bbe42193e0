import { useState } from 'react';
import { ask } from '../server.ts';
import { type ControllerRow, newRow, type RenderTarget, type RowFields } from './ControllerRow.ts';

export type Playlist = ReturnType<typeof usePlaylist>;

/** The rows of this page, which are gone when it is left, and all that can be done to them. */
export function usePlaylist() {
  const [rows, setRows] = useState<ControllerRow[]>([]);
  const [selectedId, select] = useState<string>();
  const selectedAt = rows.findIndex(({ id }) => id === selectedId); // -1 also once that row is deleted
  const selected = rows[selectedAt];

  const changeRow = (id: string, changesOf: (row: ControllerRow) => Partial<ControllerRow>) =>
    setRows((rows) => rows.map((row) => (row.id === id ? { ...row, ...changesOf(row) } : row)));

  const addRow = (template: string) => {
    const row = newRow(template);
    setRows([...rows, row]);
    select(row.id);
  };
  const insertRows = (template: string, names: string[]) =>
    setRows([...rows, ...names.map((name) => newRow(template, name))]);

  const updateRowField = (row: ControllerRow, key: keyof RowFields, value: string) => {
    const fields = { ...row.fields, [key]: value };
    changeRow(row.id, () => ({ fields }));
    postRow({ ...row, fields });
  };

  const moveRow = (id: string, direction: 'up' | 'down') => {
    const at = rows.findIndex((row) => row.id === id);
    const to = direction === 'up' ? at - 1 : at + 1;
    if (rows[to]) setRows(rows.with(at, rows[to]).with(to, rows[at]!));
  };

  return {
    rows,
    selected,
    select,
    addRow,
    insertRows,
    updateRowField,
    setRowDuration: (id: string, text: string) => changeRow(id, () => ({ duration: Math.trunc(Number(text)) || 0 })),
    setRowPlacement: (id: string, placement: string) => changeRow(id, () => ({ placement })),
    setRowRenderTarget: (id: string, renderTarget: RenderTarget) => changeRow(id, () => ({ renderTarget })),
    toggleRowLinked: (id: string) => changeRow(id, ({ isLinked }) => ({ isLinked: !isLinked })),
    toggleRowPlaying: (id: string) => changeRow(id, ({ isPlaying }) => ({ isPlaying: !isPlaying })),
    copyAttributes: ({ duration, placement }: ControllerRow, to: string) =>
      changeRow(to, () => ({ duration, placement })),
    moveRow,
    deleteRow: (id: string) => setRows(rows.filter((row) => row.id !== id)),
    selectNextRow: () => select(rows[(selectedAt + 1) % rows.length]?.id),
    selectPreviousRow: () => select(rows.at(selectedAt < 1 ? -1 : selectedAt - 1)?.id),
    clearChannels: () => {
      setRows(rows.map((row) => ({ ...row, isPlaying: false })));
      alert('All channels cleared (mocked)');
    },
    clearRows: () => confirm('Clear all rows?') && setRows([]),
  };
}

/** Nobody waits for the answer: the rundown on the server may have no such row. */
function postRow({ id, fields, template, placement, renderTarget, duration }: ControllerRow): void {
  const body = { id, fields, template, placement, renderTarget, duration };
  ask('/api/playlist/update', { body }).catch(() => {});
}
