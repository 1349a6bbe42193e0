/*
 * Shows a table of the users with their number above it. Both come from the one loaded list, so
 * the count is that of the rows.
 */
import { useState } from 'react';
import { localDateAndTime } from '../../../src/scripts/localTimes.ts';
import type { User } from '../../../src/scripts/types.ts';
import { answerOf } from '../server.ts';
import { useLoading } from './useLoading.ts';
import { Counter, Loading, Section, View } from './View.tsx';

/**
 * The order must match the cells of each row below, which are written out separately. The names
 * serve as keys too and must differ.
 */
const COLUMNS = ['ID', 'Name', 'Email', 'Registered', 'Last Login'];

export function UsersView() {
  const [users, setUsers] = useState<User[]>([]);
  const { isLoading } = useLoading(async () => {
    const { users } = await answerOf<{ users: User[] }>('/api/admin/users');
    // A refusal has no users, and the table then keeps its former rows, at first none.
    if (users) setUsers(users);
  }, 'Error loading users:');

  if (isLoading) return <Loading>Loading users...</Loading>;
  return (
    <View title="Admin Dashboard" about="Manage users and view statistics">
      <Counter label="Total Users" count={users.length} />
      <Section title="Users">
        <div className="scroll">
          <table>
            <thead>
              <tr>
                {COLUMNS.map((column) => (
                  <th key={column}>{column}</th>
                ))}
              </tr>
            </thead>
            <tbody>
              {users.map(({ id, name, email, created_at, last_login }) => (
                <tr key={id}>
                  <td>{id}</td>
                  <td>{name ? <b dir="auto">{name}</b> : '-'}</td>
                  <td>{email}</td>
                  <td>{localDateAndTime(created_at) || '-'}</td>
                  <td>{localDateAndTime(last_login) || '-'}</td>
                </tr>
              ))}
            </tbody>
          </table>
        </div>
      </Section>
    </View>
  );
}
