import type { ComponentProps } from 'react';

interface Options {
  checked: boolean;
  onCheckedChange(checked: boolean): void;
  size?: 'sm' | 'default' | 'lg';
}

export const Switch = ({
  checked,
  onCheckedChange,
  size = 'default',
  ...rest
}: Options & Omit<ComponentProps<'button'>, 'role'>) => (
  <button
    type="button"
    role="switch"
    className="switch"
    aria-checked={checked}
    data-state={checked ? 'checked' : 'unchecked'}
    data-size={size}
    onClick={() => onCheckedChange(!checked)}
    {...rest}
  />
);
