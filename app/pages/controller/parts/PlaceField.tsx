/*
 * Splits the placement text of a row into origin, across and down, lets each be edited alone, and
 * writes the three back as one text. Nothing is kept here: each edit goes to the parent as a
 * patch, and the fields follow the row. Templates that aren't placed get no field.
 */
import type { Change } from '../model/command.ts';
import { isPlaced, readPlacement } from '../model/placement.ts';
import type { Row } from '../model/rundown.ts';
import type { Template } from '../model/templates.ts';
import { NumberField } from './NumberField.tsx';

const ORIGINS: Record<string, string> = {
  'top-left': 'Top left',
  'top-right': 'Top right',
  'bottom-left': 'Bottom left',
  'bottom-right': 'Bottom right',
  center: 'Centre',
};

interface Props {
  row: Row;
  template: Template | undefined;
  change: Change | undefined;
  set: (patch: Record<string, unknown>) => void;
}

/** Where the graphic stands, in pixels of the 1920 × 1080 picture. */
export function PlaceField({ row, template, change, set }: Props) {
  if (!isPlaced(template)) return null;
  const { x, y, origin } = readPlacement(row.placement);
  const put = (next: { x?: number; y?: number; origin?: string }) => {
    // The edited part comes last and wins over what was read: with 100, 50 and center, typing 120
    // across stores "120,50,center". A new origin leaves both numbers as they are; nothing is
    // converted.
    const place = { x, y, origin, ...next };
    set({ placement: `${place.x},${place.y},${place.origin}` });
  };
  // A falsy value, such as NaN, is stored as 0, so that the text keeps its three parts.
  const number = (label: string, value: number, key: 'x' | 'y') => (
    <NumberField aria-label={label} value={value} set={(typed) => put({ [key]: typed || 0 })} />
  );
  // An origin without a label is offered under its own name, as the select would otherwise have no
  // option for the row's value.
  const known = origin in ORIGINS ? ORIGINS : { ...ORIGINS, [origin]: origin };
  return (
    <div className={`f place-field ${change ? 'diff' : ''}`}>
      <span className="label">Position</span>
      <div className="trio">
        <select
          className="input"
          aria-label="Measured from"
          value={origin}
          onChange={(event) => put({ origin: event.target.value })}
        >
          {Object.entries(known).map(([value, label]) => (
            <option key={value} value={value}>
              {label}
            </option>
          ))}
        </select>
        {number('Across', x, 'x')}
        {number('Up or down', y, 'y')}
      </div>
      {change && (
        <span className="was">
          <span>On air: {change.was}</span>
        </span>
      )}
    </div>
  );
}
