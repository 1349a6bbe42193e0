/*
 * Lists the contact messages and counts the unread ones. Nothing is changed locally: marking one
 * as read tells the server and then loads the list again, and the new list decides the count, the
 * style and whether the button is still there.
 */
import { useState } from 'react';
import { localDateAndTime } from '../../../src/scripts/localTimes.ts';
import type { Contact } from '../../../src/scripts/types.ts';
import { Button } from '../kit/Button.tsx';
import { Card } from '../kit/Card.tsx';
import { answerOf, ask } from '../server.ts';
import { useLoading } from './useLoading.ts';
import { Counter, Loading, View } from './View.tsx';

export function ContactsView() {
  const [contacts, setContacts] = useState<Contact[]>([]);
  const { isLoading, loadAgain } = useLoading(async () => {
    const { contacts } = await answerOf<{ contacts: Contact[] }>('/api/admin/contacts');
    // A refused request has no contacts, and the list stays as it was.
    if (contacts) setContacts(contacts);
  }, 'Error loading contacts:');
  const markAsRead = async ({ id }: Contact) => {
    // The click handler awaits nothing, so a failure has to be caught here. A refusal does not
    // throw; the list is then loaded again as well.
    try {
      await ask(`/api/admin/contacts/${id}/read`, { method: 'POST' });
      await loadAgain();
    } catch (error) {
      console.error('Error marking as read:', error);
    }
  };

  if (isLoading) return <Loading>Loading contacts...</Loading>;
  return (
    <View title="Contact Messages" about="View and manage contact form submissions">
      <Counter label="Unread Messages" count={contacts.filter((contact) => !contact.is_read).length} />
      {contacts.map((contact) => (
        <Letter key={contact.id} contact={contact} onRead={() => markAsRead(contact)} />
      ))}
      {!contacts.length && <Card>No contact messages yet.</Card>}
    </View>
  );
}

/**
 * `is_read` drives both the class and the button, so a read letter offers no action.
 */
const Letter = ({ contact, onRead }: { contact: Contact; onRead(): void }) => (
  <Card className={contact.is_read ? 'letter read' : 'letter'}>
    <header className="with-action">
      <div>
        <h3 dir="auto">{contact.name}</h3>
        <small>{contact.email}</small>
        <small>{localDateAndTime(contact.created_at)}</small>
      </div>
      {!contact.is_read && (
        <div className="unread">
          <span>Unread</span>
          <Button variant="outline" size="sm" onClick={onRead}>
            Mark as Read
          </Button>
        </div>
      )}
    </header>
    <p dir="auto">{contact.message}</p>
  </Card>
);
