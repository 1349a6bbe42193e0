import { get } from '../../../pages/shared/api.ts';
import { logout } from '../scripts/logout.ts';
import { offer } from '../scripts/page.ts';
import type { User } from '../scripts/types.ts';
import { setText, whenReady } from './desk/page.ts';
import { loadContacts, markRead } from './people/contacts.ts';
import { deleteUser, loadUsers } from './people/users.ts';

function initializeAdmin(): void {
  if (document.getElementById('stats')) checkAuth();
}

/** Whoever isn't an administrator is led to the sign-in page; the others see the accounts. */
async function checkAuth(): Promise<void> {
  const user = await get<{ user?: User }>('/api/auth/me').then(
    (answer) => answer?.user,
    () => undefined,
  );
  if (!user?.is_admin) return location.assign('/login');
  setText('userName', user.email);
  await loadUsers();
  // A mail desk shows the contact messages among its mail.
  if (!document.getElementById('adminConsole')) await loadContacts();
}

offer({ markRead, deleteUser, logout });
Object.assign(window, { adminManager: { checkAuth, loadUsers, loadContacts, logout } });
whenReady(initializeAdmin);
