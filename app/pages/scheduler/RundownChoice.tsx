import { useEffect, useState } from 'react';
import { get } from '../shared/api.ts';

type Rows = Record<string, unknown>[];

interface Props {
  rows: Rows;
  choose: (rows: Rows) => void;
}

/** The rundown of a booking: a copy of the one on the desk, or of a saved one, as it is now. */
export function RundownChoice({ rows, choose }: Props) {
  const [files, setFiles] = useState<string[]>([]);
  useEffect(() => void get<string[]>('/api/playlist/files').then(setFiles, () => setFiles([])), []);
  const load = async (file: string) => {
    if (!file) return;
    const { playlist } = await get<{ playlist: Rows }>(`/api/playlist/load?file=${encodeURIComponent(file)}`);
    choose(playlist);
  };
  const has = rows.length === 1 ? '1 row' : `${rows.length} rows`;
  return (
    <select className="input" value="" onChange={(event) => load(event.target.value)}>
      <option value="">{rows.length ? `${has}; choose another…` : 'Choose a rundown…'}</option>
      {files.map((file) => (
        <option key={file} value={file}>
          {file === 'Default.json' ? 'On the desk now' : file.replace(/\.json$/i, '')}
        </option>
      ))}
    </select>
  );
}
