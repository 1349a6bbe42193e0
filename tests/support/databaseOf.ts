import { join } from 'node:path';
import type { Connection } from '../../app/src/database/connection.ts';
import { openSecondConnection } from '../../app/src/database/openSecondConnection.ts';
import type { TestServer } from './startTestServer.ts';

/** The database of a running server, for what no route writes. */
export function databaseOf({ folder }: TestServer): Connection {
  const db = openSecondConnection(join(folder, 'dist/app/database.sqlite'));
  db.pragma('busy_timeout = 60000');
  return db;
}
