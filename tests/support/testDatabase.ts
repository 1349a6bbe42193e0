import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseService } from '../../app/src/database/DatabaseService.ts';

export interface TestDatabase {
  database: DatabaseService;
  /** Closes the database and removes its folder: `after(cleanUp)`. */
  cleanUp: () => void;
}

/** A fresh, initialised database in a temporary folder of its own. */
export function openTestDatabase(): TestDatabase {
  const folder = mkdtempSync(join(tmpdir(), 'torva-test-'));
  const database = new DatabaseService(join(folder, 'database.sqlite'));
  database.initialize();
  const cleanUp = () => {
    database.close();
    rmSync(folder, { recursive: true, force: true });
  };
  return { database, cleanUp };
}
