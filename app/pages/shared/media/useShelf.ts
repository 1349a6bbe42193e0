import { useEffect } from 'react';
import type { MediaClip } from '../../../shared/media.ts';
import type { MediaQuickFilter } from '../../../shared/mediaCatalog.ts';
import { catalog, findFile, show, showMore } from './catalog.ts';
import { connections } from './connections.ts';
import type { View } from './Filters.tsx';
import { fileKey } from './files.ts';
import { library } from './library.ts';
import { hasFiles, loadPlaylists, media } from './media.ts';
import { isOwnPool, pool } from './pool.ts';
import { type Shelf, shelfOf } from './shelf.ts';

interface Shown {
  shelf: Shelf;
  tags: readonly MediaQuickFilter[];
  /** Brings the next files, when there are any. */
  more: () => void;
  isLoading: boolean;
  /** Why the catalog could not be read. */
  problem?: string;
  /** The file at a place, also when what was typed has not been searched for yet. */
  fileAt: (place: number) => Promise<MediaClip | undefined>;
}

/** What a view shows: mostly a part of the catalog, else what a source has told. */
export function useShelf(view: View, text: string): Shown {
  const found = catalog.use((state) => state);
  const { told, away, playlists } = media.use((state) => state);
  const known = library.use((state) => state.known);
  const sources = connections.use((state) => state.list);
  pool.use((state) => state.status);
  const { source, special, type, folder, isFavorite, order } = view;
  const isPoolOnly = sources.some((each) => each.id === source && isOwnPool(each));
  const isFromCatalog = !special;
  const wanted = { text, type, source, isOwnPool: isPoolOnly, folder, isFavorite, order };
  useEffect(() => {
    if (isFromCatalog) show(wanted);
  }, [isFromCatalog, ...Object.values(wanted)]);
  useEffect(() => {
    if (special === 'playlists' && source) void loadPlaylists(source);
  }, [special, source]);

  const isPlaylists = special === 'playlists';
  const from = source ? [source] : sources.filter(hasFiles).map(({ id }) => id);
  const isLooking = from.some((id) => !told[id] && !away[id]);
  const listedShelf = () => {
    const files = from.flatMap((id) => (isPlaylists ? playlists[id] : told[id]?.listing.clips) ?? []);
    const within = { text, type, folder: isPlaylists ? null : folder, isHidden: special === 'hidden' };
    return shelfOf(files, within, known, isPoolOnly ? told[source!]?.listing.folders : []);
  };
  if (isFromCatalog) {
    const files = found.files.filter((file) => known[fileKey(file)]?.source !== 'hidden');
    return {
      // The catalog knows no folders of the pool that are still empty.
      shelf: { files, folders: isPoolOnly ? listedShelf().folders : found.folders },
      tags: found.tags,
      more: showMore,
      isLoading: !found.isRead || isLooking,
      problem: found.problem,
      fileAt: async (place) => (found.text === text ? files[place] : findFile(wanted, place)),
    };
  }
  const shelf = listedShelf();
  return { shelf, tags: [], more: () => {}, isLoading: isLooking, fileAt: async (place) => shelf.files[place] };
}
