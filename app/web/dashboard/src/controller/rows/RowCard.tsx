/*
 * Lays out a row for the grid, with fewer controls than the line has; the list item around it
 * comes from `Rows`.
 */
import { DeleteButton, type PartOptions, PlayingSwitch, RenderTargets, TextField } from './parts.tsx';

export const RowCard = ({ row, playlist }: PartOptions) => (
  <>
    <span className="template">{row.template}</span>
    <PlayingSwitch row={row} playlist={playlist} />
    <TextField row={row} field="f0" label="Name" playlist={playlist} />
    <RenderTargets row={row} playlist={playlist} />
    <DeleteButton row={row} playlist={playlist} />
  </>
);
