/*
 * Lays out a titled panel from plain elements that hand their props on. Card takes className out
 * of the rest, so that a caller's class joins `card` instead of replacing it.
 */
import type { ComponentProps } from 'react';

/** A panel; its header stands directly above its content. */
export const Card = ({ className = '', ...rest }: ComponentProps<'section'>) => (
  <section className={`card ${className}`} {...rest} />
);
export const CardHeader = (rest: ComponentProps<'header'>) => <header {...rest} />;
export const CardTitle = ({ children, ...rest }: ComponentProps<'h3'>) => <h3 {...rest}>{children}</h3>;
export const CardDescription = (rest: ComponentProps<'p'>) => <p {...rest} />;
export const CardContent = (rest: ComponentProps<'div'>) => <div {...rest} />;
