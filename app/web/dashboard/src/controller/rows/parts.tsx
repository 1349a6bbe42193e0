/*
 * Holds the controls that both layouts of a row share. They keep no state: each shows what is in
 * `row` and reports a change to `playlist`, which makes a new row.
 */
import { Trash2 } from 'lucide-react';
import { Input } from '../../kit/Field.tsx';
import { Switch } from '../../kit/Switch.tsx';
import type { ControllerRow, RowFields } from '../ControllerRow.ts';
import type { Playlist } from '../usePlaylist.ts';

// What a row has as a line and as a card.

export interface PartOptions {
  row: ControllerRow;
  playlist: Playlist;
}

/**
 * Hands over the whole row, not its id, because `updateRowField` builds the new fields from it and
 * posts it.
 */
export const TextField = ({ row, playlist, field, label }: PartOptions & { field: keyof RowFields; label: string }) => (
  <Input
    dir="auto"
    aria-label={label}
    placeholder={label}
    value={row.fields[field]}
    onChange={({ target }) => playlist.updateRowField(row, field, target.value)}
  />
);

/**
 * The buttons act as a choice of one: a press sets the target, and pressing the current one again
 * leaves it set.
 */
export const RenderTargets = ({ row, playlist }: PartOptions) => (
  <span className="targets">
    {(['1', '2'] as const).map((target) => (
      <button
        type="button"
        key={target}
        aria-label={`Render ${target}`}
        aria-pressed={target === row.renderTarget}
        onClick={() => playlist.setRowRenderTarget(row.id, target)}
      >
        {target}
      </button>
    ))}
  </span>
);

/**
 * The value offered by the switch is ignored, since `toggleRowPlaying` flips what the row has.
 */
export const PlayingSwitch = ({ row, playlist }: PartOptions) => (
  <Switch aria-label="Playing" checked={row.isPlaying} onCheckedChange={() => playlist.toggleRowPlaying(row.id)} />
);

/**
 * Deletes at once, without the question that clearing all rows asks.
 */
export const DeleteButton = ({ row, playlist }: PartOptions) => (
  <button type="button" className="icon" aria-label="Delete" onClick={() => playlist.deleteRow(row.id)}>
    <Trash2 size={16} />
  </button>
);
