/*
 * Opens the site's own SQLite file, runs the migration scripts on it, and wraps the users table in
 * prepared statements. The connection is made once by openSiteDatabase and handed to SiteUsers,
 * which neither opens nor closes it.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import type { Connection } from '../src/database/connection.ts';
import { withAdvice } from '../src/database/damage.ts';

export interface SiteUser {
  id: number;
  email: string;
  password_hash: string;
  name: string;
  is_admin: number;
  created_at: string;
  last_login: string | null;
}

type NewUser = Pick<SiteUser, 'email' | 'password_hash' | 'name'> & { is_admin?: number };

const folder = import.meta.dirname;
const MIGRATIONS = join(folder, 'migrations');

/** The database of this site alone. Each start makes what it lacks. */
export function openSiteDatabase(): Connection {
  const db = new Database(join(folder, 'database.sqlite'));
  try {
    // Each script runs again at every start, as nothing records which have run, so a script must
    // bear being repeated. The order is that of the names as text: 10 would come before 2 without
    // a leading zero.
    for (const script of readdirSync(MIGRATIONS).sort()) db.exec(readFileSync(join(MIGRATIONS, script), 'utf8'));
  } catch (error) {
    throw withAdvice(error, db.name);
  }
  return db;
}

export class SiteUsers {
  constructor(private readonly db: Connection) {}

  /** By the address exactly as it was typed at registration. */
  findByEmail(email: string): SiteUser | undefined {
    return this.db.prepare<[string], SiteUser>('SELECT * FROM users WHERE email = ?').get(email);
  }

  /**
   * RETURNING * gives back the stored row, with its id and what the database filled in, without a
   * second query. A failed insert throws, hence the `!`.
   */
  create({ email, password_hash, name, is_admin = 0 }: NewUser): SiteUser {
    return this.db
      .prepare<[string, string, string, number], SiteUser>(
        'INSERT INTO users (email, password_hash, name, is_admin) VALUES (?, ?, ?, ?) RETURNING *',
      )
      .get(email, password_hash, name, is_admin)!;
  }

  noteSignIn(id: number): void {
    this.db.prepare('UPDATE users SET last_login = CURRENT_TIMESTAMP WHERE id = ?').run(id);
  }

  /** Newest first. */
  findAll(): Omit<SiteUser, 'password_hash'>[] {
    return this.db
      .prepare<[], Omit<SiteUser, 'password_hash'>>(
        'SELECT id, email, name, is_admin, created_at, last_login FROM users ORDER BY created_at DESC, id DESC',
      )
      .all();
  }
}
