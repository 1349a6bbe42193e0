import './media/bring.css';
import { useEffect, useRef, useState } from 'react';
import type { MediaClip } from '../../../shared/media.ts';
import { pointAtList } from '../../shared/media/catalog.ts';
import type { Shelf } from '../../shared/media/shelf.ts';
import { useInSight } from '../../shared/useInSight.ts';
import { Coming } from './media/Coming.tsx';
import { FolderTile } from './media/FolderTile.tsx';
import { Tile } from './media/Tile.tsx';

interface Props {
  shelf: Shelf;
  at: number;
  open: (folder: string) => void;
  add: (file: MediaClip) => void;
  /** Asks for files that aren't in the shelf yet. */
  more: () => void;
  /** Names what is shown: something else begins at the top. */
  about: string;
}

/** So many tiles are added whenever the last one is in sight. */
const PAGE = 60;

/** Folders first, then files; pictures and lengths come for those in sight. */
export function Tiles({ shelf: { folders, files }, at, open, add, more, about }: Props) {
  const [count, setCount] = useState(PAGE);
  const end = useRef<HTMLLIElement>(null);
  const list = useRef<HTMLUListElement>(null);
  useInSight(end, `${count} ${files.length}`, () => {
    if (count < files.length) setCount(count + PAGE);
    else more();
  });
  useEffect(() => void list.current?.scrollTo(0, 0), [about]);
  useEffect(() => {
    if (at >= 0) list.current?.querySelector('.at')?.scrollIntoView({ block: 'nearest' });
  }, [at]);
  return (
    <ul className="tiles" ref={list} onPointerMove={pointAtList}>
      <Coming />
      {folders.map((folder) => (
        <FolderTile key={folder.path} folder={folder} open={open} />
      ))}
      {files.slice(0, count).map((file, place) => (
        <Tile key={file.id} file={file} isAt={place === at} add={add} />
      ))}
      <li ref={end} className="more" />
    </ul>
  );
}
