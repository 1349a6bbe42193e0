import { renameSync, statSync } from 'node:fs';
import Database from 'better-sqlite3';
import { setAside } from '../utils/files/onDisk.ts';
import { lookCloser } from './damage.ts';

/** By then a log is in its file, unless the system was ended. */
const LATEST_MS = 10_000;

/**
 * After a power cut a log stays beside the database. Whoever puts a backup in its place leaves that there, and SQLite
 * would write it into the backup: a log that spoils a file which is whole without it is moved away.
 */
export function leaveForeignLog(path: string): void {
  const log = `${path}-wal`;
  const [file, written] = [path, log].map((each) => statSync(each, { throwIfNoEntry: false }));
  if (!file || !written?.size || file.ctimeMs < written.mtimeMs + LATEST_MS || isWhole(path)) return;
  const aside = setAside(log);
  if (isWhole(path)) console.warn(`[Database] ${path} is a backup: the log of the file before is kept as ${aside}`);
  else renameSync(aside, log);
}

function isWhole(path: string): boolean {
  const db = new Database(path, { readonly: true }); // which leaves both files as they are
  try {
    lookCloser(db);
    return true;
  } catch {
    return false;
  } finally {
    db.close();
  }
}
