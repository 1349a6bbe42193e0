/*
 * Shares whether the sidebar is open with the components below it, and remembers that between
 * pages on large screens.
 */
import { createContext, type ReactNode, useContext, useEffect, useState } from 'react';
import { recall, remember } from '../memory.ts';

interface SidebarState {
  isOpen: boolean;
  toggle(): void;
  open(): void;
  close(): void;
}

const KEPT = 'sidebarState';
const Sidebar = createContext<SidebarState | null>(null);

/** There the open sidebar lies over the page: it is opened to go somewhere, and never kept open. */
const isSmallScreen = () => matchMedia('(max-width: 940px)').matches;

export function useSidebar(): SidebarState {
  const state = useContext(Sidebar);
  if (!state) throw new Error('useSidebar must be used within a SidebarProvider');
  return state;
}

export function SidebarProvider({ children }: { children: ReactNode }) {
  // Anything but a kept 'false' opens it, so a first visit on a large screen starts open.
  const [isOpen, setOpen] = useState(() => !isSmallScreen() && recall(KEPT) !== 'false');
  useEffect(() => {
    // Small screens write nothing, or closing it there would overwrite the choice made on a large
    // one.
    if (!isSmallScreen()) remember(KEPT, String(isOpen));
  }, [isOpen]);

  const state = {
    isOpen,
    toggle: () => setOpen((isOpen) => !isOpen),
    open: () => setOpen(true),
    close: () => setOpen(false),
  };
  return <Sidebar value={state}>{children}</Sidebar>;
}
