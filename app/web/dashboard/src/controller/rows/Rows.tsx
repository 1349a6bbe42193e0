/*
 * Draws the playlist as a grid of cards or a list of lines, and wraps each row in an item that
 * carries its state and takes presses. What a press means is left to `pressRow`.
 */
import { type MouseEvent, type ReactNode, useEffect, useRef } from 'react';
import type { ControllerRow } from '../ControllerRow.ts';
import type { Playlist } from '../usePlaylist.ts';
import './rows.css';
import { RowCard } from './RowCard.tsx';
import { RowLine } from './RowLine.tsx';

interface Options {
  playlist: Playlist;
  isGrid: boolean;
  pressRow(id: string): void;
}

/**
 * The row's id is the key, so a half-typed duration moves along with its row. The selected row is
 * found by identity, which holds because `selected` is taken from the same array.
 */
export const Rows = ({ playlist, isGrid, pressRow }: Options) => (
  <ol className={isGrid ? 'rows grid' : 'rows list'}>
    {playlist.rows.map((row, at) => (
      <Row key={row.id} row={row} isSelected={row === playlist.selected} onPress={() => pressRow(row.id)}>
        {isGrid ? <RowCard row={row} playlist={playlist} /> : <RowLine row={row} at={at} playlist={playlist} />}
      </Row>
    ))}
  </ol>
);

interface RowOptions {
  row: ControllerRow;
  isSelected: boolean;
  onPress(): void;
  children: ReactNode;
}

/** Its marks, and what a press beside its own controls does. */
function Row({ row, isSelected, onPress, children }: RowOptions) {
  const line = useRef<HTMLLIElement>(null);
  useEffect(() => {
    // With `nearest` the list does not move when the row is already in view.
    if (isSelected) line.current!.scrollIntoView({ block: 'nearest' });
  }, [isSelected]);
  const press = ({ target }: MouseEvent) => {
    // `closest` also looks at ancestors, so a press on the icon inside a button counts as the
    // button's.
    if (!(target as Element).closest('button, input, select')) onPress();
  };
  const marks = [row.isPlaying && 'playing', row.isLinked && 'linked'].filter(Boolean);
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the arrow keys select too
    <li ref={line} className={marks.join(' ')} aria-current={isSelected} onClick={press}>
      {children}
    </li>
  );
}
