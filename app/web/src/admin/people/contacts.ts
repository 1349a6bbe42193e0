/*
 * Lists the contact messages in a table and lets unread ones be marked as read. fillTable calls
 * the reader and shows its rows or a failure; after marking, the whole table is loaded again, so
 * the row and the unread count both follow the server.
 */
import { get, post } from '../../../../pages/shared/api.ts';
import { localDateAndTime } from '../../scripts/localTimes.ts';
import type { Contact } from '../../scripts/types.ts';
import { setText } from '../desk/page.ts';
import { escapeHtml } from '../desk/texts.ts';
import { fillTable } from './fillTable.ts';

/** The contact messages as a table, for pages without a mail desk. */
export const loadContacts = () =>
  fillTable({ name: 'contacts', columns: 5, empty: 'No contact messages yet' }, async () => {
    const { contacts } = await get<{ contacts: Contact[] }>('/api/admin/contacts');
    const rows = contacts.map(rowOf);
    // Set once the rows are built, so a failed load leaves the old number standing.
    setText('unreadContacts', contacts.filter(({ is_read }) => !is_read).length);
    return rows;
  });

function rowOf({ id, created_at, name, email, message, is_read }: Contact): HTMLElement {
  const row = document.createElement('tr');
  row.style.opacity = is_read ? '0.6' : '';
  // The row is written as markup, so what people typed has to pass through escapeHtml.
  row.innerHTML = `
    <td>${localDateAndTime(created_at) || '-'}</td>
    <td dir="auto">${escapeHtml(name)}</td>
    <td><a href="mailto:${escapeHtml(email)}">${escapeHtml(email)}</a></td>
    <td dir="auto">${escapeHtml(message)}</td>
    <td>${is_read ? 'Read' : '<button type="button" class="button">Mark Read</button>'}</td>`;
  // A row that has been read has no button.
  row.querySelector('button')?.addEventListener('click', () => markRead(id));
  return row;
}

export async function markRead(contactId: number): Promise<void> {
  try {
    await post(`/api/admin/contacts/${contactId}/read`);
    await loadContacts();
  } catch (error) {
    console.error('The message could not be marked as read:', error);
  }
}
