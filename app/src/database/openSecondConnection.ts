import Database from 'better-sqlite3';
import type { Connection } from './connection.ts';
import { watchForDamage } from './damage.ts';
import { keepStatements } from './keepStatements.ts';

/** Another connection to the open database, for a thread that does what would hold up the main loop. */
export function openSecondConnection(path: string): Connection {
  const db = new Database(path, { timeout: 5000, fileMustExist: true });
  db.pragma('foreign_keys = ON');
  db.pragma('temp_store = MEMORY');
  db.pragma('cache_size = -65536');
  // Whoever wants to write as well doesn't wait for the disk with it.
  db.pragma('synchronous = NORMAL');
  watchForDamage(db);
  keepStatements(db);
  return db;
}
