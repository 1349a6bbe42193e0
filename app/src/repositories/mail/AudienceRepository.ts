/*
 * Reads the names and addresses of users and contacts for broadcasts. The totals come from a
 * single query, while both lists go through pagesOf, where each query starts behind the last row
 * of the page before.
 */
import type { Connection } from '../../database/connection.ts';
import { pagesOf } from '../pagesOf.ts';

export interface Reader {
  name: string | null;
  email: string;
}

const PAGE = 200;

/** Whom broadcasts can go to. Lists come in pages, each a query of its own. */
export class AudienceRepository {
  constructor(private readonly db: Connection) {}

  /** How many different addresses there are. Indexes hold them in this form. */
  counts(): { users: number; contacts: number; all: number } {
    // Letter case is ignored: an address that both tables have, written differently, counts 1 for
    // users, 1 for contacts and 1 in all, since UNION drops repeats.
    const [users, contacts] = ['users', 'contacts'].map(
      (table) => `SELECT lower(email) FROM ${table} WHERE lower(email) <> ''`,
    );
    const distinct = (addresses: string) => `(SELECT count(*) FROM (${addresses}))`;
    const sql = `SELECT ${distinct(`${users} GROUP BY 1`)} AS users, ${distinct(`${contacts} GROUP BY 1`)} AS contacts,
      ${distinct(`${users} UNION ${contacts}`)} AS "all"`;
    return this.db.prepare<[], ReturnType<AudienceRepository['counts']>>(sql).get()!;
  }

  users(): Iterable<Reader[]> {
    const sql = `SELECT id, name, email FROM users WHERE id > ? AND email <> '' ORDER BY id LIMIT ${PAGE}`;
    const after = this.db.prepare<[number], Reader & { id: number }>(sql);
    return pagesOf(({ id }) => after.all(id), { id: 0 });
  }

  /** Newest first. */
  contacts(): Iterable<Reader[]> {
    const sql = `
      SELECT id, name, email, created_at AS date FROM contacts WHERE (created_at, id) < (?, ?) AND email <> ''
      ORDER BY created_at DESC, id DESC LIMIT ${PAGE}`;
    const before = this.db.prepare<[string, number], Reader & { id: number; date: string }>(sql);
    // The tilde sorts after every digit, so the first page starts at the newest date. Among equal
    // dates the id decides: after id 9 comes id 7, neither skipped nor repeated.
    return pagesOf(({ date, id }) => before.all(date, id), { date: '~', id: 0 });
  }
}
