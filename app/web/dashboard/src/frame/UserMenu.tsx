/*
 * Shows the signed-in user at the foot of the sidebar, with a menu to the account, the settings
 * and the way out. Closed, the sidebar leaves only the initials on the button.
 */
import { ChevronUp } from 'lucide-react';
import { signInPage } from '../../../src/scripts/signInPage.ts';
import type { User } from '../../../src/scripts/types.ts';
import { Avatar } from '../kit/Avatar.tsx';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../kit/DropdownMenu.tsx';
import { useSidebar } from './SidebarProvider.tsx';
import { userInitials } from './userInitials.ts';

/**
 * An empty name gives way to the address on the button, but to 'User' in the menu. The button
 * needs a label only while the sidebar is closed, such as "BF Blue Fox"; otherwise its visible
 * text names it.
 */
export function UserMenu({ user }: { user: User }) {
  const { isOpen } = useSidebar();
  const { name, email } = user;
  return (
    <DropdownMenu>
      <DropdownMenuTrigger>
        <button type="button" className="me" aria-label={isOpen ? undefined : `${userInitials(user)} ${name || email}`}>
          <Avatar fallback={userInitials(user)} />
          {isOpen && <Person name={name || email} email={email} />}
          {isOpen && <ChevronUp size={18} />}
        </button>
      </DropdownMenuTrigger>
      <DropdownMenuContent side="top" className="user-menu">
        <DropdownMenuLabel className="who">
          <Avatar size="sm" fallback={userInitials(user)} />
          <Person name={name || 'User'} email={email} />
        </DropdownMenuLabel>
        <DropdownMenuSeparator />
        <DropdownMenuItem onClick={() => location.assign('/dashboard/account')}>Account</DropdownMenuItem>
        <DropdownMenuItem onClick={() => location.assign('/dashboard/settings')}>Settings</DropdownMenuItem>
        <DropdownMenuSeparator />
        <DropdownMenuItem onClick={signOut}>Log out</DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}

/**
 * `dir="auto"` lets a name written from right to left run its own way.
 */
const Person = ({ name, email }: { name: string; email: string }) => (
  <span>
    <b dir="auto">{name}</b>
    <small>{email}</small>
  </span>
);

/** Leaves only once the server has heard of it: the session would still be there. */
async function signOut(): Promise<void> {
  try {
    // `fetch` rejects only when no answer comes, so an error status also leads on to the sign-in
    // page; without an answer the user stays here.
    await fetch('/api/auth/logout', { method: 'POST' });
    location.assign(signInPage());
  } catch (error) {
    console.error('Logout error:', error);
  }
}
