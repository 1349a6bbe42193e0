/*
 * Draws the star that marks a file as a favourite. It works on the file's catalog entry, which is
 * looked up first and again after every change.
 */
import { Star } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { MediaClip } from '../../../../shared/media.ts';
import { findEntry } from '../../../shared/media/catalogEntries.ts';
import type { CatalogFile } from '../../../shared/media/catalogNames.ts';
import { markFavorite } from '../../state/media/fileWork.ts';

/** Marks the file as one that comes first. */
export function Favorite({ file }: { file: MediaClip }) {
  const [entry, setEntry] = useState<CatalogFile>();
  // A failed lookup is passed over in silence: without an entry there is no star.
  useEffect(() => void findEntry(file).then(setEntry, () => {}), [file]);
  if (!entry) return null;
  const mark = async () => {
    await markFavorite(entry);
    // Read again, so the star shows what the catalog holds and not what was clicked.
    setEntry(await findEntry(file));
  };
  return (
    <button
      type="button"
      className="button"
      title="Favourite"
      aria-label="Favourite"
      aria-pressed={entry.entry.favorite}
      onClick={mark}
    >
      <Star size="1.2em" fill={entry.entry.favorite ? 'currentColor' : 'none'} />
    </button>
  );
}
