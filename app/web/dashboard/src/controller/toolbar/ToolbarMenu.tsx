/*
 * Fits the kit's dropdown menu to the toolbar: the caller gives the button that opens it and the
 * items as children.
 */
import type { LucideIcon } from 'lucide-react';
import type { ComponentProps, ReactElement, ReactNode } from 'react';
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from '../../kit/DropdownMenu.tsx';

interface Options {
  trigger: ReactElement<ComponentProps<'button'>>;
  children: ReactNode;
}

export const ToolbarMenu = ({ trigger, children }: Options) => (
  <DropdownMenu>
    <DropdownMenuTrigger>{trigger}</DropdownMenuTrigger>
    <DropdownMenuContent className="toolbar-menu">{children}</DropdownMenuContent>
  </DropdownMenu>
);

interface Item {
  icon: LucideIcon;
  label: string;
  /**
   * Changes the look only; a question before the act is up to `onClick`, as `clearRows` does for
   * "Clear All".
   */
  isDangerous?: boolean;
  onClick(): void;
}

export const ToolbarMenuItem = ({ icon: Icon, label, isDangerous = false, onClick }: Item) => (
  <DropdownMenuItem className={isDangerous ? 'dangerous' : undefined} onClick={onClick}>
    <Icon size={16} />
    {label}
  </DropdownMenuItem>
);
