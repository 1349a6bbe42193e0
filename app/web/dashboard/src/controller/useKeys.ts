import { useEffect } from 'react';
import type { Playlist } from './usePlaylist.ts';

/** The playlist's keys, wherever the focus is; whoever types keeps them. */
export function useKeys({ selected, toggleRowPlaying, selectPreviousRow, selectNextRow, deleteRow }: Playlist): void {
  useEffect(() => {
    const actionOf = ({ key, metaKey }: KeyboardEvent) => {
      if (key === ' ') return () => selected && toggleRowPlaying(selected.id);
      if (key === 'ArrowUp') return selectPreviousRow;
      if (key === 'ArrowDown') return selectNextRow;
      if (metaKey && selected && ['Delete', 'Backspace'].includes(key)) return () => deleteRow(selected.id);
    };
    const press = (event: KeyboardEvent) => {
      const isTyping = (event.target as Element).matches('input, textarea');
      if (isTyping || event.altKey) return; // with Alt the arrows open a list to choose from
      const act = actionOf(event);
      if (!act) return;
      event.preventDefault();
      act();
    };
    addEventListener('keydown', press);
    return () => removeEventListener('keydown', press);
  });
}
