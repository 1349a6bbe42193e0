/*
 * Draws a folder as a tile with a few of its files as a preview; a click opens its path.
 */
import { Film } from '../../../shared/media/Film.tsx';
import type { Shelf } from '../../../shared/media/shelf.ts';

/**
 * Limits the preview only. The number beside the name is the folder's own `count`.
 */
const SHOWN_FILES = 4;

export function FolderTile({ folder, open }: { folder: Shelf['folders'][number]; open: (path: string) => void }) {
  const { name, path, count, files } = folder;
  return (
    <li className="tile folder">
      <button type="button" title={name} onClick={() => open(path)}>
        <span className="mon">
          {files.slice(0, SHOWN_FILES).map((file) => (
            <Film key={file.id} file={file} />
          ))}
        </span>
        <b dir="auto">{name}</b> {count.toLocaleString('en-GB')}
      </button>
    </li>
  );
}
