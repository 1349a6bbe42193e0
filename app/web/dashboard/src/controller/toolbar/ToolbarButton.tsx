/*
 * Draws the toolbar's buttons and the line between groups.
 */
import { ChevronDown, type LucideIcon } from 'lucide-react';
import type { ComponentProps } from 'react';
import './toolbar.css';

interface Options {
  icon: LucideIcon;
  label?: string;
  /** Given for what can be on. */
  active?: boolean;
  /** It opens a menu. */
  dropdown?: boolean;
}

/**
 * Without `active` React leaves `aria-pressed` out, so a plain action is not announced as a
 * switch. `rest` comes last, so what the caller passes wins over the defaults.
 */
export const ToolbarButton = ({ icon: Icon, label, active, dropdown, ...rest }: Options & ComponentProps<'button'>) => (
  <button type="button" className="tool" aria-pressed={active} {...rest}>
    <Icon size={18} />
    {label}
    {dropdown && <ChevronDown size={14} />}
  </button>
);

export const ToolbarSeparator = () => <hr className="toolbar-separator" />;
