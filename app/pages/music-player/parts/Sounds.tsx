/*
 * Shows the folders and audio clips of the shelf under a search field and filters, and adds a clip
 * to the player's list when its row is pressed. The view and the search text live here and go to
 * useShelf, which returns what to draw and the function that fetches more. Pressing a folder only
 * changes the view, so the list follows from state alone. Rows find their own lengths once they
 * come into sight.
 */
import { useEffect, useRef, useState } from 'react';
import type { MediaClip } from '../../../shared/media.ts';
import { pointAtList } from '../../shared/media/catalog.ts';
import { connections } from '../../shared/media/connections.ts';
import { FileName } from '../../shared/media/FileName.tsx';
import { Film } from '../../shared/media/Film.tsx';
import { EVERYTHING, Filters } from '../../shared/media/Filters.tsx';
import { fileKey } from '../../shared/media/files.ts';
import { lengthIn, lengths, measure } from '../../shared/media/lengths.ts';
import { library } from '../../shared/media/library.ts';
import { hasFiles, loadMedia } from '../../shared/media/media.ts';
import { nameOfFile } from '../../shared/media/shelf.ts';
import { useNews } from '../../shared/media/useNews.ts';
import { useShelf } from '../../shared/media/useShelf.ts';
import { FindField, NO_SEARCH } from '../../shared/parts/FindField.tsx';
import { clock } from '../../shared/time.ts';
import { useInSight } from '../../shared/useInSight.ts';
import { add } from '../state/adding.ts';
import { socket } from '../state/network.ts';

/**
 * The drag type under which a row hands over its clip as JSON. A drop target has to ask for
 * exactly this type and parse the text.
 */
export const FILE = 'text/torva-file';

/** What there is to play; a press puts it at the end of the list. */
export function Sounds() {
  const sources = connections.use((state) => state.list).filter(hasFiles);
  // The type is set to audio here and again on each change from the filters, so no filter can
  // bring in other media.
  const [view, setView] = useState({ ...EVERYTHING, type: 'audio' as const });
  const [search, setSearch] = useState(NO_SEARCH);
  const panel = useRef<HTMLDivElement>(null);
  const end = useRef<HTMLLIElement>(null);
  const { text, at } = search;
  const { shelf, more, isLoading } = useShelf(view, text);
  const { files, folders } = shelf;
  // The void drops the result, because React would take a returned value for a cleanup function.
  useEffect(() => void loadMedia(), []);
  useNews(panel, socket);
  // The empty last row is the one watched. The second argument changes when the number of files
  // does, say from "40" to "80".
  useInSight(end, String(files.length), more);
  // Folders count as well: a folder that holds only other folders isn't empty.
  const isNothing = !files.length && !folders.length;
  return (
    <div className="sounds" ref={panel}>
      <FindField
        label="Find sound"
        search={search}
        count={files.length}
        change={setSearch}
        take={(place) => files[place] && add(files[place])}
      />
      <Filters
        view={view}
        change={(next) => setView({ ...next, type: 'audio' })}
        sources={sources}
        isSearching={text !== ''}
      />
      <ul className="sound-list" onPointerMove={pointAtList}>
        {folders.map(({ path, name, count }) => (
          <li key={path}>
            <button type="button" onClick={() => setView({ ...view, folder: path })}>
              <i />
              <b dir="auto">{name}</b>
              <span>{count}</span>
            </button>
          </li>
        ))}
        {files.map((file, place) => (
          <Sound key={file.id} file={file} isAt={text !== '' && place === at} />
        ))}
        {isNothing && (
          <li className="none">{isLoading ? 'Looking into the folders…' : saysOf(text, sources.length)}</li>
        )}
        <li ref={end} />
      </ul>
    </div>
  );
}

/**
 * The missing source comes before the search: with 0 sources and the text "drum" the answer is
 * still that there is no media yet.
 */
const saysOf = (text: string, sources: number) => {
  if (!sources) return 'No media yet. Add a folder in the controller, under Set up, Connections.';
  return text ? 'No sound has these words' : 'No sound here';
};

function Sound({ file, isAt }: { file: MediaClip; isAt: boolean }) {
  const line = useRef<HTMLLIElement>(null);
  const name = library.use(({ known }) => nameOfFile(file, known));
  const seconds = lengths.use((state) => lengthIn(state, file));
  // A known length, say 125, ends the expression before measure is called; undefined or 0 lets it
  // run. So rows with a length cost nothing when they are scrolled past.
  useInSight(line, fileKey(file), (isThere) => void (seconds || measure(file, isThere)));
  return (
    <li ref={line}>
      <button
        type="button"
        className={isAt ? 'at' : ''}
        title={`Add ${name} to the list`}
        onClick={() => add(file)}
        draggable
        onDragStart={({ dataTransfer }) => dataTransfer.setData(FILE, JSON.stringify(file))}
      >
        <Film file={file} />
        <span>
          <FileName name={name} />
          <small dir="auto">{file.connectionName}</small>
        </span>
        <span>{seconds ? clock(seconds) : ''}</span>
      </button>
    </li>
  );
}
