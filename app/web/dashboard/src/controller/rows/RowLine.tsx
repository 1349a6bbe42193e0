/*
 * Lays out a row as one line of the list, with all its controls. Nothing is changed here directly:
 * each control calls a function of `playlist`, and the new row comes back as a prop. Only the
 * duration field has state of its own, for text that is still being typed.
 */
import { Clock, Link, Unlink } from 'lucide-react';
import { useState } from 'react';
import { Input } from '../../kit/Field.tsx';
import { Select } from '../../kit/Select.tsx';
import { PLACEMENT_OPTIONS } from '../catalog.ts';
import { DeleteButton, type PartOptions, PlayingSwitch, RenderTargets, TextField } from './parts.tsx';

interface Options extends PartOptions {
  /** Its place in the playlist, from 0. */
  at: number;
}

export function RowLine({ row, at, playlist }: Options) {
  const { id, template, isLinked, placement } = row;
  // The icon shows the present state, not what a press would do.
  const LinkIcon = isLinked ? Link : Unlink;
  return (
    <>
      <b>{at + 1}</b>
      <MoveButtons row={row} at={at} playlist={playlist} />
      <button
        type="button"
        className="icon"
        aria-label="Link"
        aria-pressed={isLinked}
        onClick={() => playlist.toggleRowLinked(id)}
      >
        <LinkIcon size={16} />
      </button>
      <span className="template">{template}</span>
      <TextField row={row} field="f0" label="Name" playlist={playlist} />
      <TextField row={row} field="f1" label="Title" playlist={playlist} />
      <Select
        aria-label="Placement"
        options={PLACEMENT_OPTIONS}
        value={placement}
        onPick={(placement) => playlist.setRowPlacement(id, placement)}
      />
      <DurationField row={row} playlist={playlist} />
      <RenderTargets row={row} playlist={playlist} />
      <PlayingSwitch row={row} playlist={playlist} />
      <DeleteButton row={row} playlist={playlist} />
    </>
  );
}

/**
 * The buttons are off where there is no neighbour to swap with: in three rows "up" at 0 and "down"
 * at 2, and both when the row is alone.
 */
const MoveButtons = ({ row: { id }, at, playlist: { rows, moveRow } }: Options) => (
  <span className="move">
    <button type="button" aria-label="Move up" disabled={at === 0} onClick={() => moveRow(id, 'up')}>
      ▲
    </button>
    <button type="button" aria-label="Move down" disabled={at === rows.length - 1} onClick={() => moveRow(id, 'down')}>
      ▼
    </button>
  </span>
);

/** Shows what is typed for as long as somebody types, and then what it came to. */
function DurationField({ row: { id, duration }, playlist }: PartOptions) {
  // Undefined means that nobody is typing, and the stored duration shows. An emptied field is ''
  // and still counts as typed, so it stays empty instead of jumping to 0.
  const [typed, setTyped] = useState<string>();
  return (
    <span className="duration">
      <Clock size={15} />
      <Input
        type="number"
        aria-label="Duration in seconds"
        min={0}
        max={999}
        value={typed ?? duration}
        onChange={({ target }) => {
          setTyped(target.value);
          // The row follows at each keystroke: "12.7" stores 12 while the field goes on showing
          // 12.7, and leaving the field turns it into 12.
          playlist.setRowDuration(id, target.value);
        }}
        onBlur={() => setTyped(undefined)}
      />
    </span>
  );
}
