/*
 * Draws one tile for each entry in the `uploads` state, with its progress and a key that calls the
 * entry's own `cancel`.
 */
import { X } from 'lucide-react';
import type { CSSProperties } from 'react';
import { FileName } from '../../../shared/media/FileName.tsx';
import { uploads } from '../../state/media/uploads.ts';

/** The tiles of files that are still being uploaded. */
export function Coming() {
  const { list } = uploads.use((state) => state);
  // `part` is null before the upload starts, then runs from 0 to 1; at 1 the tile says that the
  // file is being checked. Rounding down keeps 0.999 at 99 %, so 100 % appears only when
  // everything is sent.
  return list.map(({ id, name, part, cancel }) => (
    <li key={id} className="tile coming">
      <i className="mon">
        <small>{part === null ? 'Waits' : part < 1 ? 'Uploading' : 'Checking'}</small>
        {part !== null && (
          <>
            <em>{Math.floor(part * 100)} %</em>
            <i className="bar" style={{ '--part': `${part * 100}%` } as CSSProperties} />
          </>
        )}
      </i>
      <FileName name={name} />
      <button type="button" className="about-key" title="Cancel" aria-label={`Cancel ${name}`} onClick={cancel}>
        <X size={14} />
      </button>
    </li>
  ));
}
