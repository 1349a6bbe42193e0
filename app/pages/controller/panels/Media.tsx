/*
 * Shows the files of the connected media sources, lets them be searched and filtered, and takes in
 * files dropped from outside. The view (source, folder, order) and the search text go into
 * useShelf, which gives back the shelf to show, its tags and a way to fetch the file at a place. A
 * click on a tile or a taken search result ends in add, which passes the clip to the rundown.
 * Dropped files are either uploaded at once or held in state for BringIn, depending on how many
 * sources are chosen.
 */
import { openConnections } from '../state/desk.ts';
import '../../shared/media/media.css';
import { type DragEvent, useRef, useState } from 'react';
import type { MediaClip } from '../../../shared/media.ts';
import { connections } from '../../shared/media/connections.ts';
import { EVERYTHING, Filters } from '../../shared/media/Filters.tsx';
import { hasFiles, loadMedia, media } from '../../shared/media/media.ts';
import { Order } from '../../shared/media/Order.tsx';
import { useNews } from '../../shared/media/useNews.ts';
import { useShelf } from '../../shared/media/useShelf.ts';
import { FindField, NO_SEARCH } from '../../shared/parts/FindField.tsx';
import { useInSight } from '../../shared/useInSight.ts';
import { socket } from '../state/events.ts';
import { uploadFiles, uploads } from '../state/media/uploads.ts';
import { addClip } from '../state/rundown/rundown.ts';
import { Tiles } from './MediaTiles.tsx';
import { BringIn } from './media/BringIn.tsx';
import { Tags } from './media/Tags.tsx';

/** The media browser: a click, or Enter on a found file, puts it below the selected row. */
export function MediaPanel() {
  const away = media.use((state) => state.away);
  // Connections without files are left out here, so the rest of the panel can treat each entry as
  // a place to browse.
  const sources = connections.use((state) => state.list).filter(hasFiles);
  const isUploading = uploads.use(({ list }) => list.length > 0);
  const [view, setView] = useState(EVERYTHING);
  const [search, setSearch] = useState(NO_SEARCH);
  /** What is to be brought in: files that were dropped here, or nothing yet. */
  const [bringing, setBringing] = useState<readonly File[] | null>(null);
  const panel = useRef<HTMLDivElement>(null);
  // The filter above makes a new array on each render; the joined ids are a string, which stays
  // equal as long as the sources do.
  useInSight(panel, sources.map(({ id }) => id).join(), loadMedia);
  useNews(panel, socket);
  const { text, at } = search;
  const { shelf, tags, more, isLoading, problem, fileAt } = useShelf(view, text);

  // This return has to stay below the hooks, since React needs the same hooks in the same order on
  // each render. The ref is set in both branches, so the hooks above have an element either way.
  if (!sources.length) {
    return (
      <div className="media" ref={panel}>
        <NoSources />
      </div>
    );
  }
  const { source, folder } = view;
  // A null source stands for all of them.
  const chosen = source === null ? sources : sources.filter(({ id }) => id === source);
  const open = (path: string | null) => setView({ ...view, folder: path });
  // With one source chosen the files go straight into its open folder, or '' when none is open.
  // With two sources and no filter the target is unclear, so BringIn opens with the files. There,
  // null means closed, while an empty array means open without files yet. Without preventDefault
  // the browser would open the file itself.
  const dropped = (event: DragEvent) => {
    if (!hasOwnFiles(event)) return;
    event.preventDefault();
    const files = [...event.dataTransfer.files];
    if (chosen.length === 1) uploadFiles(chosen[0]!.id, folder ?? '', files);
    else setBringing(files);
  };
  // An empty folder isn't called empty while uploads are listed; a search without results is,
  // whether or not something is uploading.
  const isNothing = !shelf.files.length && !shelf.folders.length && (text !== '' || !isUploading);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the upload key does the same
    <div
      className="media"
      ref={panel}
      onDragOver={(event) => hasOwnFiles(event) && event.preventDefault()}
      onDrop={dropped}
    >
      <FindField
        label="Find media"
        search={search}
        count={shelf.files.length}
        change={setSearch}
        take={async (place) => add(await fileAt(place))}
      />
      {text && !isNothing && tags.length > 0 ? (
        <Tags tags={tags} text={text} change={(next) => setSearch({ text: next, at: 0 })}>
          <Order order={view.order} change={(order) => setView({ ...view, order })} isSearching />
        </Tags>
      ) : (
        <Filters
          view={view}
          change={setView}
          sources={sources}
          isSearching={text !== ''}
          isBringing={bringing !== null}
          bring={(on) => setBringing(on ? [] : null)}
        />
      )}
      {bringing && (
        <BringIn
          key={bringing.length}
          sources={chosen.length ? chosen : sources}
          folder={folder ?? ''}
          files={bringing}
          open={open}
          close={() => setBringing(null)}
        />
      )}
      {problem && <small className="warn">▲ The list could not be read: {problem}</small>}
      {chosen.map(
        ({ id, name }) =>
          away[id] && (
            <small key={id} className="warn" title={away[id]}>
              ▲ {name}: {away[id]}
            </small>
          ),
      )}
      <Tiles shelf={shelf} at={text ? at : -1} open={open} add={add} more={more} about={JSON.stringify([view, text])} />
      {isNothing && (
        <Nothing
          isFinding={text !== ''}
          isLoading={isLoading}
          where={chosen.length === 1 ? chosen[0]!.name : 'all sources'}
        />
      )}
    </div>
  );
}

/**
 * There may be no file at the place that was taken, and then nothing is added.
 */
const add = (file: MediaClip | undefined) => file && void addClip(file);

/** Files from outside the browser. */
const hasOwnFiles = ({ dataTransfer }: DragEvent) => dataTransfer.types.includes('Files');

const NoSources = () => (
  <p className="none">
    <b>No media yet</b>
    Clips come from folders, media servers and TriCasters.
    <br />
    <button type="button" className="button" onClick={openConnections}>
      Add one under Set up, Connections
    </button>
  </p>
);

/**
 * Loading is asked first, so that a folder still being read isn't reported as empty.
 */
function Nothing({ isFinding, isLoading, where }: { isFinding: boolean; isLoading: boolean; where: string }) {
  if (isLoading) return <p className="none">Looking into the folders…</p>;
  return (
    <p className="none">
      <b>{isFinding ? 'No file has these words' : 'No files here'}</b>
      {isFinding && `Names, folders and tags were searched in ${where}.`}
    </p>
  );
}
