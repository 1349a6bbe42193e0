/*
 * Draws a button in one of the looks listed below.
 */
import type { ComponentProps } from 'react';

const LOOKS = {
  default: 'button go',
  destructive: 'button danger',
  outline: 'button outline',
  secondary: 'button',
  ghost: 'button ghost',
  link: 'button words',
};

interface Options {
  variant?: keyof typeof LOOKS;
  size?: 'default' | 'sm' | 'xs' | 'icon';
}

/**
 * `rest` comes after `type`, so a form can pass `type="submit"`; otherwise a press never submits
 * the form around it.
 */
export const Button = ({
  variant = 'default',
  size = 'default',
  className = '',
  ...rest
}: Options & ComponentProps<'button'>) => (
  <button type="button" className={`${LOOKS[variant]} ${className}`} data-size={size} {...rest} />
);
