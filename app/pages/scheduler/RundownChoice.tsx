import { useEffect, useState } from 'react';
import type { Rows } from './model.ts';
import { listRundowns, readRundown, type SavedRundown } from './savedRundowns.ts';

interface Props {
  label?: string;
  rows: Rows;
  choose: (read: () => Promise<Rows>) => void;
}

/** The rundown of a booking: a copy of the one on the desk, or of a saved one, as it is now. */
export function RundownChoice({ label, rows, choose }: Props) {
  const [rundowns, setRundowns] = useState<SavedRundown[]>([]);
  useEffect(() => void listRundowns().then(setRundowns, () => setRundowns([])), []);
  const has = rows.length === 1 ? '1 row' : `${rows.length} rows`;
  return (
    <select
      className="input"
      aria-label={label}
      value=""
      onChange={({ target: { value } }) => value && choose(() => readRundown(value))}
    >
      <option value="">{rows.length ? `${has}; choose another…` : 'Choose a rundown…'}</option>
      {rundowns.map(({ file, title }) => (
        <option key={file} value={file}>
          {title}
        </option>
      ))}
    </select>
  );
}
