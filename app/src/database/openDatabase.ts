import { DatabaseService } from './DatabaseService.ts';

let opened: DatabaseService | undefined;

/** The process's one database. After a failure (another process holds the file) the next call opens it anew. */
export function openDatabase(): DatabaseService {
  if (opened) return opened;
  const database = new DatabaseService();
  database.initialize();
  opened = database;
  return opened;
}
