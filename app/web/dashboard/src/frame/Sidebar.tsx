/*
 * Draws the navigation at the side: logo, grouped links, and a foot with the toggle and the user's
 * menu. Each part reads from `useSidebar` whether the sidebar is open and drops its text when it
 * is not, so all of it must be rendered inside a `SidebarProvider`. The links are plain anchors
 * and load a new page.
 */
import {
  House,
  ListVideo,
  type LucideIcon,
  Mail,
  PanelLeftClose,
  PanelLeftOpen,
  SlidersHorizontal,
  Users,
} from 'lucide-react';
import type { ReactNode } from 'react';
import type { User } from '../../../src/scripts/types.ts';
import { useSidebar } from './SidebarProvider.tsx';
import { UserMenu } from './UserMenu.tsx';

export function Sidebar({ user }: { user: User }) {
  return (
    <aside className="sidebar">
      <SidebarHeader />
      <SidebarContent isAdmin={Boolean(user.is_admin)} />
      <SidebarFooter>
        <SidebarToggle />
        <UserMenu user={user} />
      </SidebarFooter>
    </aside>
  );
}

/**
 * When closed, the link still has a name through the image's `alt`.
 */
function SidebarHeader() {
  const { isOpen } = useSidebar();
  return (
    <a className="logo" href="/dashboard/home">
      <img src="/Resources/Logo.png" alt="Torva" width="32" height="32" />
      {isOpen && <b>Torva</b>}
    </a>
  );
}

/**
 * `isAdmin` decides only which links are listed.
 */
function SidebarContent({ isAdmin }: { isAdmin: boolean }) {
  return (
    <nav>
      <SidebarGroup>
        <SidebarNavItem to="/dashboard" icon={House} label="Dashboard" />
        <SidebarNavItem to="/dashboard/teams" icon={Users} label="Teams" />
        <SidebarNavItem to="/dashboard/controller" icon={ListVideo} label="Controller" />
      </SidebarGroup>
      {isAdmin && (
        <SidebarGroup heading="Admin">
          <SidebarNavItem to="/dashboard/users" icon={Users} label="Users" />
          <SidebarNavItem to="/dashboard/contacts" icon={Mail} label="Contacts" />
        </SidebarGroup>
      )}
      <SidebarGroup heading="Settings">
        <SidebarNavItem to="/dashboard/settings" icon={SlidersHorizontal} label="Settings" />
      </SidebarGroup>
    </nav>
  );
}

/**
 * The heading element remains while the sidebar is closed, but without text.
 */
function SidebarGroup({ heading, children }: { heading?: string; children: ReactNode }) {
  const { isOpen } = useSidebar();
  return (
    <>
      {heading && <h2>{isOpen && heading}</h2>}
      <ul>{children}</ul>
    </>
  );
}

/**
 * The label stays as `aria-label` when only the icon shows, and becomes a tooltip then too. A link
 * is also current on the pages below it: /dashboard/teams/7 marks Teams. Dashboard is matched
 * exactly, with or without a final slash, as its address would otherwise fit every other page
 * here.
 */
function SidebarNavItem({ to, icon: Icon, label }: { to: string; icon: LucideIcon; label: string }) {
  const { isOpen } = useSidebar();
  return (
    <li>
      <a href={to} aria-current={isAt(to) ? 'page' : undefined} aria-label={label} title={isOpen ? undefined : label}>
        <Icon size={18} />
        {isOpen && label}
      </a>
    </li>
  );
}

/** The workspace's address begins all the others. */
const isAt = (address: string) =>
  address === '/dashboard' ? /^\/dashboard\/?$/.test(location.pathname) : location.pathname.startsWith(address);

const SidebarFooter = ({ children }: { children: ReactNode }) => <div className="foot">{children}</div>;

function SidebarToggle() {
  const { isOpen, toggle } = useSidebar();
  // Unlike the link icon of a row, this one shows what a press will do.
  const Icon = isOpen ? PanelLeftClose : PanelLeftOpen;
  return (
    <button type="button" aria-label="Toggle sidebar" onClick={toggle}>
      <Icon size={18} />
    </button>
  );
}
