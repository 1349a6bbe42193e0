import { useEffect, useState } from 'react';
import { get } from '../shared/api.ts';
import { listRundowns, type SavedRundown } from './savedRundowns.ts';

type Rows = Record<string, unknown>[];

interface Props {
  rows: Rows;
  choose: (rows: Rows) => void;
}

/** The rundown of a booking: a copy of the one on the desk, or of a saved one, as it is now. */
export function RundownChoice({ rows, choose }: Props) {
  const [rundowns, setRundowns] = useState<SavedRundown[]>([]);
  useEffect(() => void listRundowns().then(setRundowns, () => setRundowns([])), []);
  const load = async (file: string) => {
    if (!file) return;
    const { playlist } = await get<{ playlist: Rows }>(`/api/playlist/load?file=${encodeURIComponent(file)}`);
    choose(playlist);
  };
  const has = rows.length === 1 ? '1 row' : `${rows.length} rows`;
  return (
    <select className="input" value="" onChange={(event) => load(event.target.value)}>
      <option value="">{rows.length ? `${has}; choose another…` : 'Choose a rundown…'}</option>
      {rundowns.map(({ file, title }) => (
        <option key={file} value={file}>
          {title}
        </option>
      ))}
    </select>
  );
}
