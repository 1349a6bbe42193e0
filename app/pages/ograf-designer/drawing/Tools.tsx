/*
 * Offers the tools as buttons and writes the choice to the board, where the other parts read it.
 * Pictures are the exception: they go through a hidden file input to `addPhotos`.
 */
import { useRef } from 'react';
import { hasRoom } from '../../../shared/designer/arrange.ts';
import { TOOLS } from './icons.ts';
import { isDrawn, placeInMiddle } from './stage/place.ts';
import { board, type Tool } from './state/board.ts';
import { FULL } from './state/edits.ts';
import { addPhotos } from './state/photos.ts';

/** What one draws with. A graphic takes no more than its layers, so then only selecting is left. */
export function Tools() {
  const { tool, document } = board.use((state) => state);
  const photos = useRef<HTMLInputElement>(null);
  const choose = (next: Tool, isByKey: boolean) => {
    // Opens the file dialog at once; 'image' isn't set as the tool here. Chosen by key, a drawn
    // shape is placed in the middle, as there is no pointer to draw it with; choosing the active
    // tool again returns to 'select'.
    if (next === 'image') photos.current!.click();
    else if (isByKey && isDrawn(next)) placeInMiddle(next);
    else board.set({ tool: next === tool ? 'select' : next, tab: 'layer' });
  };
  const isFull = !hasRoom(document);
  return (
    <nav className="tools" aria-label="Tools">
      {TOOLS.map(([name, words, Icon]) => (
        <button
          type="button"
          key={name}
          aria-pressed={name === tool}
          disabled={isFull && name !== 'select'}
          title={isFull && name !== 'select' ? FULL : undefined}
          onClick={({ detail }) => choose(name, detail === 0)}
        >
          <Icon />
          {words}
        </button>
      ))}
      <input
        ref={photos}
        type="file"
        accept="image/*"
        multiple
        hidden
        onChange={({ target }) => {
          // Copied into an array first, as clearing the input empties its list of files.
          void addPhotos([...(target.files ?? [])]);
          // Without this, choosing the same file again would raise no change event.
          target.value = '';
        }}
      />
    </nav>
  );
}
