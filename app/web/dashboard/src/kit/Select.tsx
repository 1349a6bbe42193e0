/*
 * Draws a select from its options and hands onPick the chosen id; a `value` given among the other
 * props decides what is shown.
 */
import type { ComponentProps } from 'react';

interface Options {
  options: { id: string; label: string }[];
  onPick(id: string): void;
}

export const Select = ({ options, onPick, ...rest }: Options & ComponentProps<'select'>) => (
  <select className="input" onChange={({ target }) => onPick(target.value)} {...rest}>
    {options.map(({ id, label }) => (
      <option key={id} value={id}>
        {label}
      </option>
    ))}
  </select>
);
