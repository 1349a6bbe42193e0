/*
 * Draws a button that acts as a switch but keeps no state: a click while `checked` is false calls
 * onCheckedChange(true), and the owner must pass the new value back.
 */
import type { ComponentProps } from 'react';

interface Options {
  checked: boolean;
  onCheckedChange(checked: boolean): void;
}

export const Switch = ({ checked, onCheckedChange, ...rest }: Options & Omit<ComponentProps<'button'>, 'role'>) => (
  <button
    type="button"
    role="switch"
    className="switch"
    aria-checked={checked}
    data-state={checked ? 'checked' : 'unchecked'}
    onClick={() => onCheckedChange(!checked)}
    {...rest}
  />
);
