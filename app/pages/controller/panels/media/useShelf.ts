/*
 * Decides what the media panel lists for the chosen view and typed text, and draws it again when
 * one of the stores it reads changes. A view with neither a special list nor an own pool as its
 * source goes to the catalog: an effect calls show with the wishes and the answer comes back
 * through the store. Other views are put together here by shelfOf from what the media store holds.
 * The hooks stand before the branch because React needs them in the same order on each render.
 */
import { useEffect } from 'react';
import type { MediaQuickFilter } from '../../../../shared/mediaCatalog.ts';
import { fileKey } from '../../model/clip.ts';
import { type Shelf, shelfOf } from '../../model/shelf.ts';
import { catalog, show, showMore } from '../../state/catalog.ts';
import { connections } from '../../state/connections.ts';
import { library } from '../../state/library.ts';
import { loadPlaylists, media } from '../../state/media.ts';
import { isOwnPool, pool } from '../../state/pool.ts';
import type { View } from './Filters.tsx';

interface Shown {
  shelf: Shelf;
  tags: readonly MediaQuickFilter[];
  /** Brings the next files, when there are any. */
  more: () => void;
  isLoading: boolean;
  /** What was typed has not been searched for yet. */
  isLate: boolean;
}

/** What a view shows: mostly a part of the catalog, else what a source has told. */
export function useShelf(view: View, text: string): Shown {
  const found = catalog.use((state) => state);
  const listed = media.use((state) => state);
  const known = library.use((state) => state.known);
  const sources = connections.use((state) => state.list);
  // The value is dropped: subscribing makes this hook run again when the pool's status changes, so
  // isPoolOnly is worked out anew.
  pool.use((state) => state.status);
  const { source, special, type, folder, isFavorite, order } = view;
  const isPoolOnly = sources.some((each) => each.id === source && isOwnPool(each));
  const isFromCatalog = !special && !isPoolOnly;
  useEffect(() => {
    if (isFromCatalog) show({ text, type, source, folder, isFavorite, order });
  }, [isFromCatalog, text, type, source, folder, isFavorite, order]);
  useEffect(() => {
    if (special === 'playlists' && source) void loadPlaylists(source);
  }, [special, source]);

  if (isFromCatalog) {
    // A file the library has no entry for stays, since undefined is not 'hidden'.
    const files = found.files.filter((file) => known[fileKey(file)]?.source !== 'hidden');
    const isLoading = !found.isRead || (!files.length && Object.keys(listed.files).length < 1);
    return {
      shelf: { files, folders: found.folders },
      tags: found.tags,
      more: showMore,
      isLoading,
      isLate: found.text !== text,
    };
  }
  const isPlaylists = special === 'playlists';
  const from = source ? [source] : sources.map(({ id }) => id);
  // A source without a list so far adds nothing instead of failing.
  const files = from.flatMap((id) => (isPlaylists ? listed.playlists : listed.files)[id] ?? []);
  const wanted = { text, type, folder: isPlaylists ? null : folder, isHidden: special === 'hidden' };
  // The assertion on source holds because isPoolOnly needs a connection whose id equals it.
  const shelf = shelfOf(files, wanted, known, isPoolOnly ? listed.folders[source!] : []);
  return {
    shelf,
    tags: [],
    more: () => {},
    isLoading: !files.length && from.some((id) => !listed.files[id]),
    isLate: false,
  };
}
