/*
 * Puts the sidebar and the page side by side, narrowed to a rail when closed. A press on the
 * `beside` element closes the sidebar.
 */
import type { ReactNode } from 'react';
import type { User } from '../../../src/scripts/types.ts';
import { Sidebar } from './Sidebar.tsx';
import { useSidebar } from './SidebarProvider.tsx';

export function SidebarLayout({ user, children }: { user: User; children: ReactNode }) {
  const { isOpen, close } = useSidebar();
  return (
    <div className={isOpen ? 'layout' : 'layout rail'}>
      <Sidebar user={user} />
      <div className="beside" onPointerDown={close} />
      <main>{children}</main>
    </div>
  );
}
