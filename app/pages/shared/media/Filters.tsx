/*
 * Draws the controls that narrow a list of media files: source or way up, order, and a row of
 * toggle keys. Nothing here keeps the choice: each control builds a whole new view from the
 * current one and hands it to `change`, so it shows as chosen only once the owner passes it back
 * as `view`. The open folder decides whether the way up or the choice of sources comes first.
 */
import { AudioLines, ChevronLeft, Film, Folder, Image, Star, Upload } from 'lucide-react';
import type { MediaType } from '../../../shared/media.ts';
import type { CatalogOrder } from '../../../shared/mediaCatalog.ts';
import type { Connection } from './connections.ts';
import { library } from './library.ts';
import { Order } from './Order.tsx';

/** What of all files is shown. */
export interface View {
  /**
   * A connection's id, or null for all of them. With 'playlists' it says whose; 'hidden' is chosen
   * without one.
   */
  source: number | null;
  /** Files that somebody has hidden, or what a TriCaster has in its players. */
  special: 'hidden' | 'playlists' | null;
  type: MediaType | null;
  /** The folder that is open, with `/`; null: whatever folder files are in. */
  folder: string | null;
  isFavorite: boolean;
  /** Null until somebody chooses one. */
  order: CatalogOrder | null;
}

export const EVERYTHING: View = {
  source: null,
  special: null,
  type: null,
  folder: null,
  isFavorite: false,
  order: null,
};

/**
 * The labels are also React keys among the toggles, so no two may be alike, 'Folders' and
 * 'Favourites' included.
 */
const TYPES: { type: MediaType; label: string; Icon: typeof Film }[] = [
  { type: 'video', label: 'Video', Icon: Film },
  { type: 'audio', label: 'Sound', Icon: AudioLines },
  { type: 'image', label: 'Pictures', Icon: Image },
];

interface Props {
  view: View;
  change: (view: View) => void;
  sources: readonly Connection[];
  isSearching: boolean;
  isBringing?: boolean;
  /** Missing: files of one type are only looked for. */
  bring?: (on: boolean) => void;
}

export function Filters({ view, change, sources, isSearching, isBringing = false, bring }: Props) {
  const { special, type, folder, isFavorite, order } = view;
  // `next` is the part of the view that a press replaces; the rest is kept. For folders, '' is the
  // top and null is off: at the top the key is pressed, yet the choice of sources still stands,
  // since '' is falsy.
  const toggles = [
    ...(bring ? TYPES : []).map(({ type: each, ...key }) => {
      // Pressing the type that is on sets null, another one replaces it: there is one type at a
      // time or none.
      const on = type === each;
      return { ...key, on, next: { type: on ? null : each } };
    }),
    { label: 'Folders', Icon: Folder, on: folder !== null, next: { folder: folder === null ? '' : null } },
    ...(special ? [] : [{ label: 'Favourites', Icon: Star, on: isFavorite, next: { isFavorite: !isFavorite } }]),
  ];
  return (
    <div className="filters">
      {folder ? <Up view={view} change={change} /> : <SourceChoice view={view} change={change} sources={sources} />}
      {!special && (
        <Order order={order} change={(next) => change({ ...view, order: next })} isSearching={isSearching} />
      )}
      <span className="icons">
        {toggles.map(({ label, Icon, on, next }) => (
          <button
            type="button"
            key={label}
            title={label}
            aria-label={label}
            aria-pressed={on}
            onClick={() => change({ ...view, ...next })}
          >
            <Icon size="1.2em" strokeWidth={1.75} />
          </button>
        ))}
        {bring && (
          <button
            type="button"
            className="apart"
            title="Upload files or make a folder"
            aria-label="Upload files or make a folder"
            aria-pressed={isBringing}
            onClick={() => bring(!isBringing)}
          >
            <Upload size="1.2em" strokeWidth={1.75} />
          </button>
        )}
      </span>
    </div>
  );
}

type PlaceProps = Pick<Props, 'view' | 'change'>;

/** Out of the folder that is open. */
function Up({ view, change }: PlaceProps) {
  // Rendered for a non-empty folder only, so `!` holds. From 'a/b' it leads to 'a', and from 'a'
  // to '', which is the top and not null: folders stay on.
  const folders = view.folder!.split('/');
  return (
    <button type="button" className="up" onClick={() => change({ ...view, folder: folders.slice(0, -1).join('/') })}>
      <ChevronLeft size="1.2em" />
      <span dir="auto">{folders.join(' / ')}</span>
    </button>
  );
}

function SourceChoice({ view, change, sources }: PlaceProps & Pick<Props, 'sources'>) {
  const { source, special } = view;
  const hasHidden = library.use(({ known }) => Object.values(known).some((item) => item.source === 'hidden'));
  return (
    <select
      className="pick"
      aria-label="Source"
      value={`${special ?? ''} ${source ?? ''}`}
      onChange={({ target }) => {
        // Undoes the `value` above, so each option needs exactly one space between kind and id.
        // 'playlists 3' gives that kind and 3, ' 3' gives null and 3. In 'hidden ' the id is
        // empty, which `Number` makes 0 and `||` null.
        const [kind, id] = target.value.split(' ');
        change({ ...view, special: (kind || null) as View['special'], source: Number(id) || null });
      }}
    >
      <option value=" ">All sources</option>
      {sources.map(({ id, name }) => (
        <option key={id} value={` ${id}`}>
          {name}
        </option>
      ))}
      {sources
        .filter(({ sourceType }) => sourceType === 'tricaster')
        .map(({ id, name }) => (
          <option key={id} value={`playlists ${id}`}>
            {name}: playlists
          </option>
        ))}
      {hasHidden && <option value="hidden ">Hidden files</option>}
    </select>
  );
}
