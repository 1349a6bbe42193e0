/*
 * Checks contact messages and passes them to the repository, which stores them, lists them and
 * marks them as read.
 */
import type { Contact, ContactRepository } from '../repositories/ContactRepository.ts';
import { refusal } from '../utils/errors.ts';

export class ContactService {
  constructor(private readonly contacts: ContactRepository) {}

  submitContact(name: string, email: string, message: string): Contact {
    // An empty string counts as missing, and nothing is stored then.
    if (!name || !email || !message) throw refusal('All fields are required');
    return this.contacts.create({ name, email, message });
  }

  /** Newest first, in slices. */
  getAllContacts(): Iterable<Contact[]> {
    return this.contacts.findAll();
  }

  markAsRead(id: number): void {
    this.contacts.markAsRead(id);
  }
}
