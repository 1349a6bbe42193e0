/*
 * Lists the users in a table and deletes one after a question. A deletion that succeeds loads the
 * table again, which also renews the total; one that fails shows why and leaves the table alone.
 */
import { get, remove } from '../../../../pages/shared/api.ts';
import { localDateAndTime } from '../../scripts/localTimes.ts';
import { refusalIn } from '../../scripts/refusalIn.ts';
import type { User } from '../../scripts/types.ts';
import { copyOf, setText } from '../desk/page.ts';
import { fillTable } from './fillTable.ts';

/**
 * No text for an empty table is given, so an empty list leaves it without rows.
 */
export const loadUsers = () =>
  fillTable({ name: 'users', columns: 6 }, async () => {
    const { users } = await get<{ users: User[] }>('/api/admin/users');
    const rows = users.map(rowOf);
    setText('totalUsers', users.length);
    return rows;
  });

function rowOf({ id, name, email, created_at, last_login }: User): HTMLElement {
  const row = copyOf('userRow', {
    id: String(id),
    name: name || '-',
    email,
    registered: localDateAndTime(created_at) || '-',
    login: localDateAndTime(last_login) || 'Never',
  });
  row.querySelector('button')?.addEventListener('click', () => deleteUser(id, email));
  return row;
}

const questionAbout = (email: string) => `Are you sure you want to delete user "${email}"?

This action cannot be undone and will permanently delete:
- User account
- Team memberships
- OAuth connections`;

const FAILED = 'Failed to delete user';

export async function deleteUser(userId: number, userEmail: string): Promise<void> {
  if (!confirm(questionAbout(userEmail))) return;
  // Ends in null when the user is gone, otherwise in the words to show: FAILED for a falsy answer,
  // and for an error what refusalIn finds in it, or else FAILED. It doesn't reject for a failed
  // request.
  const failure = await remove(`/api/admin/users/${userId}`).then(
    (answer) => (answer ? null : FAILED),
    (error) => refusalIn(error, FAILED) ?? FAILED,
  );
  if (failure) return alert(failure);
  alert('User deleted successfully');
  await loadUsers();
}
