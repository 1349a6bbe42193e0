/*
 * Keeps the rows and the id of the selected one, and joins them with the changes from
 * `rowChanges`. The selected row is looked up at each render, so it is never an outdated copy.
 */
import { useEffect, useState } from 'react';
import { askBeforeLeaving } from '../../../../pages/shared/holdWindow.ts';
import { type ControllerRow, newRow } from './ControllerRow.ts';
import { rowChanges } from './rowChanges.ts';

export type Playlist = ReturnType<typeof usePlaylist>;

/** The rows of this page, which are gone when it is left. */
export function usePlaylist() {
  const [rows, setRows] = useState<ControllerRow[]>([]);
  const [selectedId, select] = useState<string>();
  const selectedAt = rows.findIndex(({ id }) => id === selectedId); // -1 also once that row is deleted
  // One filled field in one row is enough; rows with empty fields do not count.
  const isWritten = rows.some(({ fields }) => Object.values(fields).some(Boolean));
  useEffect(() => askBeforeLeaving(() => isWritten), [isWritten]);
  return {
    rows,
    ...rowChanges(setRows),
    addRow(template: string) {
      const row = newRow(template);
      setRows([...rows, row]);
      select(row.id);
    },
    insertRows: (template: string, names: string[]) =>
      setRows([...rows, ...names.map((name) => newRow(template, name))]),
    clearChannels() {
      setRows(rows.map((row) => ({ ...row, isPlaying: false })));
      alert('All channels cleared (mocked)');
    },
    clearRows: () => confirm('Clear all rows?') && setRows([]),

    selected: rows[selectedAt],
    select,
    // Wraps around: of three rows, 2 leads to 0. With none selected, -1 leads to 0. In an empty
    // list the index is NaN and the selection becomes undefined.
    selectNextRow: () => select(rows[(selectedAt + 1) % rows.length]?.id),
    // Both the first row and no selection lead to the last row.
    selectPreviousRow: () => select(rows.at(selectedAt < 1 ? -1 : selectedAt - 1)?.id),
  };
}
