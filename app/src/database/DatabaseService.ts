import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import Database from 'better-sqlite3';
import { config } from '../config/index.ts';
import type { Connection } from './connection.ts';
import { initializeDesktopDirectories } from './desktopFolders.ts';
import { keepStatements } from './keepStatements.ts';
import { runMigrations } from './migrations.ts';
import { createDefaultAdmin, createPersonalTeams, generateRenderTokens } from './repairs.ts';
import { indexes, tables } from './schema/index.ts';

/** Owns the server's one connection to its database file and brings the file up to date when it opens. */
export class DatabaseService {
  private connection?: Connection;
  private readonly path: string;

  constructor(path = config.database.path) {
    this.path = path;
  }

  initialize(): void {
    if (config.paths.data !== config.paths.base) initializeDesktopDirectories(config.paths);
    mkdirSync(dirname(this.path), { recursive: true });
    this.connection = new Database(this.path, { timeout: 5000 });
    try {
      this.prepare(this.connection);
    } catch (error) {
      this.close();
      throw error;
    }
  }

  getDb(): Connection {
    if (!this.connection) throw new Error('Database not initialized');
    return this.connection;
  }

  close(): void {
    this.connection?.close();
    this.connection = undefined;
  }

  private prepare(db: Connection): void {
    db.pragma('foreign_keys = ON');
    db.pragma('journal_mode = WAL');
    this.createTables(db);
    keepStatements(db);
  }

  private createTables(db: Connection): void {
    db.transaction(() => db.exec(tables))();
    runMigrations(db);
    db.transaction(() => db.exec(indexes))();
    createDefaultAdmin(db);
    generateRenderTokens(db);
    createPersonalTeams(db);
  }
}
