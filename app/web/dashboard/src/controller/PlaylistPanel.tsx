/*
 * Shows the playlist with its transport buttons, its rows as a list or a grid, and a count. Rows
 * and selection belong to the playlist that is passed in, and `Transport` changes them through its
 * functions. Just the choice between list and grid is kept here, so a newly mounted panel starts
 * as a list.
 */
import { ChevronDown, ChevronUp, LayoutGrid, List, Play, Square } from 'lucide-react';
import { useState } from 'react';
import { Rows } from './rows/Rows.tsx';
import { ToolbarButton, ToolbarSeparator } from './toolbar/ToolbarButton.tsx';
import type { Playlist } from './usePlaylist.ts';
import './playlist.css';

interface Options {
  playlist: Playlist;
  isLive: boolean;
  pressRow(id: string): void;
}

export function PlaylistPanel({ playlist, isLive, pressRow }: Options) {
  const [isGrid, setGrid] = useState(false);
  // Zero rows bring the hint instead of `Rows`; the footer then reads "0 items", and with one row
  // "1 item".
  const { length } = playlist.rows;
  return (
    <div className="playlist">
      <header>
        <h2>
          Playlist
          {isLive && <span className="live">LIVE</span>}
        </h2>
        <Transport playlist={playlist} />
        <ToolbarSeparator />
        <ToolbarButton
          icon={isGrid ? List : LayoutGrid}
          label={isGrid ? 'List' : 'Grid'}
          onClick={() => setGrid(!isGrid)}
        />
      </header>
      {length ? <Rows playlist={playlist} isGrid={isGrid} pressRow={pressRow} /> : <NoItems />}
      <footer>
        <b>{length === 1 ? '1 item' : `${length} items`}</b>
        <span>
          <kbd>Space</kbd> Play/Stop
        </span>
        <span>
          <kbd>↑</kbd> <kbd>↓</kbd> Navigate
        </span>
      </footer>
    </div>
  );
}

function Transport({ playlist }: { playlist: Playlist }) {
  // Nothing may be selected, and then the play button is disabled; its click relies on that when
  // it reads `selected!.id`. Up and down need only some row, not a selected one.
  const { rows, selected, toggleRowPlaying, selectPreviousRow, selectNextRow } = playlist;
  return (
    <>
      <ToolbarButton
        icon={selected?.isPlaying ? Square : Play}
        aria-label={selected?.isPlaying ? 'Stop' : 'Play'}
        disabled={!selected}
        onClick={() => toggleRowPlaying(selected!.id)}
      />
      <ToolbarButton icon={ChevronUp} aria-label="Up" disabled={!rows.length} onClick={selectPreviousRow} />
      <ToolbarButton icon={ChevronDown} aria-label="Down" disabled={!rows.length} onClick={selectNextRow} />
    </>
  );
}

const NoItems = () => (
  <p className="no-items">
    <b>No items yet</b>
    Click a template to add items to your playlist.
  </p>
);
