import './media/bring.css';
import { Ellipsis } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import type { MediaClip } from '../../../shared/media.ts';
import { nameOfFile, type Shelf } from '../model/shelf.ts';
import { clock } from '../model/time.ts';
import { FileName } from '../parts/FileName.tsx';
import { Film } from '../parts/Film.tsx';
import { MEDIA } from '../parts/Rundown.tsx';
import { openAbout } from '../state/fileWork.ts';
import { library } from '../state/library.ts';
import { lengthIn, measure, media } from '../state/media.ts';
import { useInSight } from '../state/useInSight.ts';
import { Coming } from './media/Coming.tsx';

interface TilesProps {
  shelf: Shelf;
  at: number;
  open: (folder: string) => void;
  add: (file: MediaClip) => void;
}

/** So many tiles are added whenever the last one is in sight. */
const PAGE = 60;

/** Folders first, then files; pictures and lengths come for those in sight. */
export function Tiles({ shelf: { folders, files }, at, open, add }: TilesProps) {
  const [count, setCount] = useState(PAGE);
  const end = useRef<HTMLLIElement>(null);
  const list = useRef<HTMLUListElement>(null);
  useInSight(end, String(count), () => count < files.length && setCount(count + PAGE));
  useEffect(() => {
    if (at >= 0) list.current?.querySelector('.at')?.scrollIntoView({ block: 'nearest' });
  }, [at]);
  return (
    <ul className="tiles" ref={list}>
      <Coming />
      {folders.map(({ name, path, files: inside }) => (
        <li key={path} className="tile folder">
          <button type="button" onClick={() => open(path)}>
            <span className="mon">
              {inside.slice(0, 4).map((file) => (
                <Film key={file.id} file={file} />
              ))}
            </span>
            <b dir="auto">{name}</b> {inside.length}
          </button>
        </li>
      ))}
      {files.slice(0, count).map((file, place) => (
        <Tile key={file.id} file={file} isAt={place === at} add={add} />
      ))}
      <li ref={end} className="more" />
    </ul>
  );
}

function Tile({ file, isAt, add }: { file: MediaClip; isAt: boolean; add: (file: MediaClip) => void }) {
  const seconds = media.use((state) => lengthIn(state, file));
  const tile = useRef<HTMLLIElement>(null);
  const name = library.use(({ known }) => nameOfFile(file, known));
  const isTimed = file.type !== 'image';
  useInSight(tile, file.id, (isThere) => isTimed && seconds === undefined && measure(file, isThere));
  return (
    <li ref={tile} className={`tile ${file.type} ${isAt ? 'at' : ''}`}>
      <button
        type="button"
        aria-label={name}
        title={`Add ${name} below the selected row`}
        onClick={() => add(file)}
        draggable
        onDragStart={({ dataTransfer }) => dataTransfer.setData(MEDIA, JSON.stringify(file))}
      >
        <Film file={file} className="mon">
          {seconds ? <em>{clock(seconds)}</em> : null}
        </Film>
        <FileName name={name} />
      </button>
      <button
        type="button"
        className="about-key"
        title="About this file"
        aria-label={`About ${name}`}
        onClick={() => openAbout(file)}
      >
        <Ellipsis size={16} />
      </button>
    </li>
  );
}
