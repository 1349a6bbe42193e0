/*
 * Draws one file of the media list as a tile that can be clicked or dragged into the rundown.
 * Length, copy state and name come from shared stores, each read for this file alone. The costly
 * questions, how long the file is and whether a copy is here, are tied to the tile being in sight.
 * A file that is gone keeps its tile but can be neither added, dragged nor opened.
 */
import { Cloud, Ellipsis, Star } from 'lucide-react';
import { type CSSProperties, memo, useRef } from 'react';
import type { MediaClip } from '../../../../shared/media.ts';
import { FileName } from '../../../shared/media/FileName.tsx';
import { Film } from '../../../shared/media/Film.tsx';
import { fileKey } from '../../../shared/media/files.ts';
import { lengthIn, lengths, measure } from '../../../shared/media/lengths.ts';
import { library } from '../../../shared/media/library.ts';
import { nameOfFile, type Shelf } from '../../../shared/media/shelf.ts';
import { clock } from '../../../shared/time.ts';
import { useInSight } from '../../../shared/useInSight.ts';
import { MEDIA } from '../../parts/Rundown.tsx';
import { copies, lookForCopy } from '../../state/media/copies.ts';
import { openAbout } from '../../state/media/fileWork.ts';

interface Props {
  file: Shelf['files'][number];
  isAt: boolean;
  /**
   * Has to be the same function from one draw to the next; a new one each time would make `memo`
   * draw every tile again.
   */
  add: (file: MediaClip) => void;
}

/** One that did not change is not drawn again: there may be thousands. */
export const Tile = memo(function Tile({ file, isAt, add }: Props) {
  const seconds = lengths.use((state) => lengthIn(state, file));
  const copy = copies.use((state) => state.files[fileKey(file)]);
  const name = library.use(({ known }) => nameOfFile(file, known));
  const tile = useRef<HTMLLIElement>(null);
  const isGone = file.entry?.isGone ?? false;
  const isElsewhere = file.sourceType !== 'local_folder';
  // Both calls are also told when the tile leaves the sight, through `isThere`.
  useInSight(tile, fileKey(file), (isThere) => {
    if (isGone) return;
    // Pictures have no length, and a length that is known is not measured again.
    if (file.type !== 'image' && !seconds) void measure(file, isThere);
    // A file in a local folder needs no copy, so none is looked for.
    if (isElsewhere) void lookForCopy(file, isThere);
  });
  // A paused copy counts as coming too, so its bar stays where it stopped.
  const isComing = copy?.state === 'downloading' || copy?.state === 'paused';
  const { progress = 0 } = copy ?? {};
  // The corner shows one thing only, the most pressing first: gone, then the progress of the copy,
  // then the length, and `ddrLabel` when no length is known. Dragging carries the whole file as
  // JSON under the `MEDIA` type, so the place it is dropped on needs no lookup.
  return (
    <li ref={tile} className={`tile ${file.type} ${isAt ? 'at' : ''} ${isGone ? 'lost' : ''}`}>
      <button
        type="button"
        title={isGone ? `${name} is gone from ${file.connectionName}` : `Add ${name} below the selected row`}
        disabled={isGone}
        onClick={() => add(file)}
        draggable={!isGone}
        onDragStart={({ dataTransfer }) => dataTransfer.setData(MEDIA, JSON.stringify(file))}
      >
        <Film file={file} className="mon" isGone={isGone}>
          <Marks isFavorite={file.entry?.favorite} isGone={isGone} isAway={isElsewhere && copy?.state !== 'complete'} />
          <em aria-hidden>{isGone ? 'gone' : isComing ? `${progress} %` : seconds ? clock(seconds) : file.ddrLabel}</em>
          {isComing && <i className="bar" style={{ '--part': `${progress}%` } as CSSProperties} />}
        </Film>
        <FileName name={name} aria-hidden />
        <span className="said">{name}</span>
      </button>
      {!isGone && (
        <button
          type="button"
          className="about-key"
          title="About this file"
          aria-label={`About ${name}`}
          onClick={() => openAbout(file)}
        >
          <Ellipsis size={16} />
        </button>
      )}
    </li>
  );
});

interface MarksProps {
  isFavorite: boolean | undefined;
  isGone: boolean;
  /** There is no copy on this computer. */
  isAway: boolean;
}

function Marks({ isFavorite, isGone, isAway }: MarksProps) {
  // Without a mark not even the empty span is drawn. A file that is gone shows no cloud, since
  // there is nothing left to fetch.
  if (!isFavorite && !isGone && !isAway) return null;
  return (
    <span className="mark" aria-hidden>
      {isGone && '▲'}
      {isFavorite && <Star size={12} fill="currentColor" />}
      {isAway && !isGone && <Cloud size={12} />}
    </span>
  );
}
