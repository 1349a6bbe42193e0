import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import type { Worker } from 'node:worker_threads';
import Database from 'better-sqlite3';
import type { Trouble } from '../../shared/show.ts';
import { config } from '../config/index.ts';
import { hasNoAdministrator } from '../config/runtime.ts';
import { startThread } from '../platform/startThread.ts';
import type { Connection } from './connection.ts';
import { isDamage, isMarked, lookCloser, removeMark, watchForDamage, withAdvice } from './damage.ts';
import { initializeDesktopDirectories } from './desktopFolders.ts';
import { leaveForeignLog } from './foreignLog.ts';
import { keepStatements } from './keepStatements.ts';
import { runMigrations } from './migrations.ts';
import { createDefaultAdmin, createPersonalTeams, generateRenderTokens, returnToTeams } from './repairs.ts';
import { type Rescue, rescue } from './rescue.ts';
import { indexes, tables } from './schema/index.ts';

/**
 * In pages of 4 KB. The log begins anew once nobody writes for a moment, so it has room for a whole broadcast; only a
 * thread that got stuck lets it grow longer.
 */
const LONGEST_LOG = 100_000;
const USUAL_LOG = 1000;
/** In bytes: once all is moved into the database, the log gives the rest of the disk back. */
const KEPT_LOG = 16 * 1024 * 1024;
const LONGEST_CLOSE_MS = 2000;

/** Owns the server's one connection to its database file and brings the file up to date when it opens. */
export class DatabaseService {
  private connection?: Connection;
  private logThread: Worker | undefined;
  private readonly path: string;
  private mended: Trouble | null = null;

  constructor(path = config.database.path) {
    this.path = path;
  }

  initialize(): void {
    if (config.paths.data !== config.paths.base) initializeDesktopDirectories(config.paths);
    mkdirSync(dirname(this.path), { recursive: true });
    leaveForeignLog(this.path);
    try {
      this.open();
    } catch (error) {
      if (!isDamage(error) || !hasNoAdministrator()) throw withAdvice(error, this.path);
      this.mended = wordsOf(rescue(this.path));
      console.error(`[Database] ${this.mended.title}. ${this.mended.message}`);
      this.open();
    }
    removeMark(this.path);
  }

  /** What its operator has to know of it. */
  get trouble(): Trouble | null {
    return this.connection && isMarked(this.path) ? DAMAGED : this.mended;
  }

  getDb(): Connection {
    if (!this.connection) throw new Error('Database not initialized');
    return this.connection;
  }

  /** From now on a thread waits for the disk. Whatever is told as saved outlives a crash; a power cut may take the last second. */
  waitForDiskAside(): void {
    const db = this.connection;
    if (!db) return; // the server ends with its first answer
    db.pragma('synchronous = NORMAL');
    db.pragma(`wal_autocheckpoint = ${LONGEST_LOG}`);
    const thread = startThread(new URL('./log-worker.ts', import.meta.url), this.path);
    thread.unref();
    this.logThread = thread;
    thread.on('error', (error) => {
      console.error('[Database] The main loop waits for the disk again:', error);
      if (db.open) db.pragma(`wal_autocheckpoint = ${USUAL_LOG}`);
    });
  }

  async close(): Promise<void> {
    if (this.connection) emptyLog(this.connection);
    this.connection?.close();
    this.connection = undefined;
    await this.logThread?.terminate(); // it has the file open as well
  }

  private open(): void {
    const db = new Database(this.path, { timeout: 5000 });
    try {
      if (isMarked(this.path)) lookCloser(db);
      this.prepare(db);
    } catch (error) {
      db.close();
      throw error;
    }
    this.connection = db;
  }

  private prepare(db: Connection): void {
    db.pragma('foreign_keys = ON');
    db.pragma('journal_mode = WAL');
    db.pragma(`journal_size_limit = ${KEPT_LOG}`);
    this.createTables(db);
    watchForDamage(db);
    keepStatements(db);
    lockFirst(db);
  }

  private createTables(db: Connection): void {
    db.transaction(() => db.exec(tables))();
    runMigrations(db);
    db.transaction(() => db.exec(indexes))();
    createDefaultAdmin(db);
    generateRenderTokens(db);
    returnToTeams(db);
    createPersonalTeams(db);
  }
}

const DAMAGED: Trouble = {
  title: 'The database is damaged: start Torva again once the show is over',
  message: 'Some of it can’t be read, and what is changed may be lost. The next start keeps all that can be read.',
};

function wordsOf({ keptAs, missing }: Rescue): Trouble {
  const areas = new Intl.ListFormat('en').format(missing ?? []);
  const parts = areas ? `parts of its ${areas} are missing` : 'everything was saved';
  const title = `The database was damaged: ${missing ? parts : 'nothing of it could be read'}`;
  return { title, message: `The damaged file is kept as ${keptAs}.` };
}

/** Threads write as well: a transaction that reads first, and finds that one of them has written since, could only fail. */
function lockFirst(db: Connection): void {
  const transaction = db.transaction.bind(db) as (run: () => void) => { immediate: unknown };
  db.transaction = ((run: () => void) => transaction(run).immediate) as Connection['transaction'];
}

/** Threads that still have the file open would leave the last changes beside it, unless they are moving them just now. */
function emptyLog(db: Connection): void {
  const isBusy = () => db.pragma('wal_checkpoint(PASSIVE)', { simple: true }) === 1;
  const deadline = performance.now() + LONGEST_CLOSE_MS;
  while (isBusy() && performance.now() < deadline) Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 10);
}
