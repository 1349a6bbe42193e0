import type { Field } from '../model/field.ts';
import { NumberField } from './NumberField.tsx';

interface Props {
  id: string;
  field: Field;
  /** As #rrggbb, with two figures more when it can be seen through; empty when there is none. */
  colour: string;
  set: (colour: string) => void;
}

/** The browser's picker, and beside it what no picker has: how much of the ground is covered. */
export function ColourField({ id, field, colour, set }: Props) {
  const [solid, opacity] = [colour.slice(0, 7), colour.slice(7) || 'ff'];
  const picker = (
    <input
      id={id}
      className={`input ${colour ? '' : 'unset'}`}
      type="color"
      value={solid || '#000000'}
      onChange={(event) => set(event.target.value + (field.sheer ? opacity : ''))}
    />
  );
  if (!field.sheer) return picker;
  return (
    <span className="trio">
      {picker}
      <NumberField
        aria-label={`${field.label}: opacity`}
        value={Math.round(Number.parseInt(opacity, 16) / 2.55)}
        set={(percent) => set((solid || '#000000') + asHex(percent || 0))}
      />
      %
    </span>
  );
}

const asHex = (percent: number) =>
  Math.round(2.55 * Math.min(100, Math.max(0, percent)))
    .toString(16)
    .padStart(2, '0');
