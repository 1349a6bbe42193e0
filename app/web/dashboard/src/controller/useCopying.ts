import { useState } from 'react';
import type { Playlist } from './usePlaylist.ts';

/** Takes duration and placement of the selected row to the one that is pressed next. */
export function useCopying({ selected, select, copyAttributes }: Playlist) {
  const [isCopying, setCopying] = useState(false);
  const startCopyAttributes = () => {
    if (!selected) return alert('Select an item first');
    alert('Copy attributes active. Click another item to paste. (mocked)');
    setCopying(true);
  };
  const pressRow = (id: string) => {
    if (!isCopying || !selected || id === selected.id) return select(id);
    copyAttributes(selected, id);
    setCopying(false);
    alert('Attributes copied! (mocked)');
  };
  return { isCopying, startCopyAttributes, pressRow };
}
