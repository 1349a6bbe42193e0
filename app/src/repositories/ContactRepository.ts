/*
 * Keeps the messages of the contact form in the contacts table and reads them back singly or in
 * pages. The connection is taken once, on construction, so the database must be open by then.
 */
import type { Connection } from '../database/connection.ts';
import type { DatabaseService } from '../database/DatabaseService.ts';
import { pagesOf } from './pagesOf.ts';

/** A message from the website's contact form. */
export interface Contact {
  id: number;
  name: string;
  email: string;
  message: string;
  /**
   * SQLite has no booleans: markAsRead sets this to 1.
   */
  is_read: number;
  created_at: string;
}

type NewContact = Pick<Contact, 'name' | 'email' | 'message'>;

const PAGE = 50;

export class ContactRepository {
  private readonly db: Connection;

  constructor(database: Pick<DatabaseService, 'getDb'>) {
    this.db = database.getDb();
  }

  /**
   * RETURNING hands back the stored row with the id and time that the database filled in; a failed
   * insert throws, so there is always a row.
   */
  create({ name, email, message }: NewContact): Contact {
    return this.db
      .prepare<[string, string, string], Contact>(
        'INSERT INTO contacts (name, email, message) VALUES (?, ?, ?) RETURNING *',
      )
      .get(name, email, message)!;
  }

  findById(id: number): Contact | undefined {
    return this.db.prepare<[number], Contact>('SELECT * FROM contacts WHERE id = ?').get(id);
  }

  /** Newest first, a page at a time: there can be thousands of long ones. */
  findAll(): Iterable<Contact[]> {
    // Each page continues below the last row's time and id, the id deciding between equal times.
    // Messages that arrive meanwhile therefore shift nothing.
    const before = this.db.prepare<[string, number], Contact>(`
      SELECT * FROM contacts WHERE (created_at, id) < (?, ?) ORDER BY created_at DESC, id DESC LIMIT ${PAGE}`);
    // The first page starts from '~', which sorts after any digit and so lies above every
    // timestamp.
    return pagesOf(({ created_at, id }) => before.all(created_at, id), { created_at: '~', id: 0 });
  }

  /**
   * An unknown id changes nothing and raises no error.
   */
  markAsRead(id: number): void {
    this.db.prepare('UPDATE contacts SET is_read = 1 WHERE id = ?').run(id);
  }
}
