import './media.css';
import { AudioLines, ChevronLeft, Film as FilmIcon, Image as ImageIcon, Upload } from 'lucide-react';
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import type { MediaClip, MediaType } from '../../../shared/media.ts';
import type { LibraryChangedEvent } from '../../../shared/mediaLibrary.ts';
import { shelfOf } from '../model/shelf.ts';
import { connections } from '../state/connections.ts';
import { desk } from '../state/desk.ts';
import { socket } from '../state/events.ts';
import { library } from '../state/library.ts';
import { hasFiles, loadMedia, media, reloadSource } from '../state/media.ts';
import { addClip } from '../state/rundown.ts';
import { useInSight } from '../state/useInSight.ts';
import { Tiles } from './MediaTiles.tsx';
import { BringIn } from './media/BringIn.tsx';

const TYPES: { type: MediaType; label: string; Icon: typeof FilmIcon }[] = [
  { type: 'video', label: 'Video', Icon: FilmIcon },
  { type: 'audio', label: 'Sound', Icon: AudioLines },
  { type: 'image', label: 'Pictures', Icon: ImageIcon },
];

const HIDDEN = 'hidden';

/** The media browser: a click, or Enter on a found file, puts it below the selected row. */
export function MediaPanel() {
  const files = media.use((state) => state.files);
  const folders = media.use((state) => state.folders);
  const away = media.use((state) => state.away);
  const known = library.use((state) => state.known);
  const sources = connections.use((state) => state.list).filter(hasFiles);
  const [source, setSource] = useState<number | null>(null);
  const [isHidden, setHidden] = useState(false);
  const [isBringing, setBringing] = useState(false);
  const [text, setText] = useState('');
  const [type, setType] = useState<MediaType | null>(null);
  const [folder, setFolder] = useState('');
  const [at, setAt] = useState(0);
  const panel = useRef<HTMLDivElement>(null);
  // Files come and go while nobody looks.
  useInSight(panel, sources.map(({ id }) => id).join(), loadMedia);
  useEffect(() => {
    const isSeen = () => panel.current?.checkVisibility();
    const lookAgain = () => isSeen() && loadMedia();
    const onChange = ({ connectionId }: LibraryChangedEvent) => isSeen() && reloadSource(connectionId);
    window.addEventListener('focus', lookAgain);
    socket.on('libraryChanged', onChange);
    return () => {
      window.removeEventListener('focus', lookAgain);
      socket.off('libraryChanged', onChange);
    };
  }, []);

  const chosen = source === null ? sources : sources.filter(({ id }) => id === source);
  const shelf = shelfOf(
    chosen.flatMap(({ id }) => files[id] ?? []),
    { text, type, folder, isHidden },
    known,
    chosen.flatMap(({ id }) => folders[id] ?? []),
  );
  const hasHidden = isHidden || Object.values(known).some((item) => item.source === 'hidden');
  const add = (file: MediaClip | undefined) => file && void addClip(file);
  const typed = ({ key }: KeyboardEvent) => {
    if (key === 'ArrowDown') setAt(Math.min(at + 1, shelf.files.length - 1));
    if (key === 'ArrowUp') setAt(Math.max(at - 1, 0));
    if (key === 'Enter' && text) add(shelf.files[at]);
  };
  const open = (path: string) => {
    setFolder(path);
    setAt(0);
  };

  return (
    <div className="media" ref={panel}>
      {sources.length ? (
        <>
          <input
            className="input"
            placeholder="Find media"
            aria-label="Find media"
            data-find
            value={text}
            onChange={(event) => {
              setText(event.target.value);
              setAt(0);
            }}
            onKeyDown={typed}
          />
          <div className="filters">
            {folder && !text ? (
              <button type="button" className="up" onClick={() => open(folder.split('/').slice(0, -1).join('/'))}>
                <ChevronLeft size="1.2em" />
                <span dir="auto">{folder.replaceAll('/', ' / ')}</span>
              </button>
            ) : (
              <select
                className="pick"
                aria-label="Source"
                value={isHidden ? HIDDEN : (source ?? '')}
                onChange={({ target }) => {
                  setHidden(target.value === HIDDEN);
                  setSource(Number(target.value) || null);
                }}
              >
                <option value="">All sources</option>
                {sources.map(({ id, name }) => (
                  <option key={id} value={id}>
                    {name}
                  </option>
                ))}
                {hasHidden && <option value={HIDDEN}>Hidden files</option>}
              </select>
            )}
            <span className="icons">
              {TYPES.map(({ type: each, label, Icon }) => (
                <button
                  type="button"
                  key={each}
                  title={label}
                  aria-label={label}
                  aria-pressed={type === each}
                  onClick={() => setType(type === each ? null : each)}
                >
                  <Icon size="1.2em" strokeWidth={1.75} />
                </button>
              ))}
              <button
                type="button"
                className="apart"
                title="Upload files or make a folder"
                aria-label="Upload files or make a folder"
                aria-pressed={isBringing}
                onClick={() => setBringing(!isBringing)}
              >
                <Upload size="1.2em" strokeWidth={1.75} />
              </button>
            </span>
          </div>
          {isBringing && chosen.length > 0 && (
            <BringIn sources={chosen} folder={folder} open={open} close={() => setBringing(false)} />
          )}
          {chosen.map(
            ({ id, name }) =>
              away[id] && (
                <small key={id} className="warn">
                  ▲ {name}: {away[id]}
                </small>
              ),
          )}
          <Tiles shelf={shelf} at={text ? at : -1} open={open} add={add} />
          {!shelf.files.length && !shelf.folders.length && (
            <Nothing isFinding={text !== ''} isLoading={chosen.some(({ id }) => !files[id] && !away[id])} />
          )}
        </>
      ) : (
        <p className="none">
          <b>No media yet</b>
          Clips come from folders, media servers and TriCasters.
          <br />
          <button type="button" className="button" onClick={() => desk.set({ sheet: 'setup' })}>
            Add one under Set up, Connections
          </button>
        </p>
      )}
    </div>
  );
}

function Nothing({ isFinding, isLoading }: { isFinding: boolean; isLoading: boolean }) {
  if (isLoading) return <p className="none">Looking into the folders…</p>;
  return (
    <p className="none">
      <b>{isFinding ? 'No file has these words' : 'No files here'}</b>
      {isFinding && 'Names, folders and tags were searched in all sources.'}
    </p>
  );
}
