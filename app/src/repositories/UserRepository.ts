import type { Connection } from '../database/connection.ts';
import type { DatabaseService } from '../database/DatabaseService.ts';
import { createPersonalTeam, newToken } from '../database/personalTeam.ts';
import { messageOf } from '../utils/errors.ts';
import { type Place, pagesOf } from './pagesOf.ts';

export interface UserRecord {
  id: number;
  email: string;
  password_hash: string | null;
  name: string;
  is_admin: number;
  render_token: string;
  created_at: string;
  last_login: string | null;
  active_team_id: number | null;
  /** Counts how often all sessions were ended: those of an earlier round are none any more. */
  session_round: number;
}

export type UserListEntry = Pick<UserRecord, 'id' | 'email' | 'name' | 'is_admin' | 'created_at' | 'last_login'>;

export interface NewUser {
  email: string;
  password_hash?: string | null;
  name?: string;
  is_admin?: number;
}

export interface RecoveryCodeRecord {
  id: number;
  user_id: number;
  code_hash: string;
  expires_at: string;
  created_at: string;
  used_at: string | null;
}

const PAGE = 200;
const FOREIGN_LETTER = /[^ -~]/;

export class UserRepository {
  private readonly db: Connection;
  /** Hears of each account whose sessions have ended. */
  onSessionsEnded: (userId: number) => void = () => {};
  onCreated: (account: UserRecord) => void = () => {};

  constructor(database: DatabaseService) {
    this.db = database.getDb();
  }

  /** Several writes as one: a failure in the middle leaves nothing of them. */
  atomically<T>(work: () => T): T {
    return this.db.transaction(work)();
  }

  findByEmail(email: string): UserRecord | undefined {
    return this.db.prepare<[string], UserRecord>('SELECT * FROM users WHERE email = ?').get(email);
  }

  /** However somebody wrote his address when he registered, and however it is written here. */
  findByAddress(address: string): UserRecord | undefined {
    const small = address.toLowerCase();
    const inAnyCase = 'SELECT * FROM users WHERE email = ? COLLATE NOCASE ORDER BY id';
    return (
      this.findByEmail(address) ??
      this.db.prepare<[string], UserRecord>(inAnyCase).get(small) ??
      (FOREIGN_LETTER.test(small) ? this.findWithForeignLetters(small) : undefined)
    );
  }

  /** The database knows the capitals of A to Z alone. Few addresses have other letters, and an index of their own. */
  private findWithForeignLetters(small: string): UserRecord | undefined {
    const others = `
      SELECT id, email FROM users INDEXED BY idx_users_foreign_letters WHERE email GLOB '*[^ -~]*' ORDER BY id`;
    const accounts = this.db.prepare<[], Pick<UserRecord, 'id' | 'email'>>(others).all();
    const found = accounts.find(({ email }) => email.toLowerCase() === small);
    return found && this.findById(found.id);
  }

  findById(id: number): UserRecord | undefined {
    return this.db.prepare<[number], UserRecord>('SELECT * FROM users WHERE id = ?').get(id);
  }

  /** Whoever came first, also on a computer whose clock has been wrong. */
  findFirst(): UserRecord | undefined {
    return this.db.prepare<[], UserRecord>('SELECT * FROM users ORDER BY id LIMIT 1').get();
  }

  findByRenderToken(renderToken: string): UserRecord | undefined {
    return this.db.prepare<[string], UserRecord>('SELECT * FROM users WHERE render_token = ?').get(renderToken);
  }

  /** A new account with its render token and its personal team. */
  create({ email, password_hash = null, name = '', is_admin = 0 }: NewUser): UserRecord {
    const account = this.atomically(() => {
      const { lastInsertRowid } = this.db
        .prepare('INSERT INTO users (email, password_hash, name, is_admin, render_token) VALUES (?, ?, ?, ?, ?)')
        .run(email, password_hash, name, is_admin, newToken());
      const id = Number(lastInsertRowid);
      createPersonalTeam(this.db, { id, name, email });
      return this.findById(id)!;
    });
    this.onCreated(account);
    return account;
  }

  updateLastLogin(userId: number): void {
    try {
      this.db.prepare('UPDATE users SET last_login = CURRENT_TIMESTAMP WHERE id = ?').run(userId);
    } catch (error) {
      if (!messageOf(error).includes('no such column: last_login')) throw error;
      console.warn('[UserRepository] users.last_login missing; skipping last login update');
    }
  }

  /** Every account, newest first, a page at a time: there can be a hundred thousand. */
  findAll(): Iterable<UserListEntry[]> {
    const before = this.db.prepare<Place, UserListEntry>(`
      SELECT id, email, name, is_admin, created_at, last_login FROM users WHERE coalesce(created_at, '') <= @date AND (coalesce(created_at, ''), id) < (@date, @id)
      ORDER BY coalesce(created_at, '') DESC, id DESC LIMIT ${PAGE}`);
    return pagesOf(({ created_at, id }) => before.all({ date: created_at ?? '', id }), { created_at: '~', id: 0 });
  }

  updateActiveTeam(userId: number, teamId: number | null): void {
    this.db.prepare('UPDATE users SET active_team_id = ? WHERE id = ?').run(teamId, userId);
  }

  /** The account becomes the administrator where there is none. */
  ensureAdministrator(userId: number): void {
    this.db
      .prepare('UPDATE users SET is_admin = 1 WHERE id = ? AND NOT EXISTS (SELECT 1 FROM users WHERE is_admin = 1)')
      .run(userId);
  }

  updateName(userId: number, name: string): void {
    this.db.prepare('UPDATE users SET name = ? WHERE id = ?').run(name, userId);
  }

  updatePassword(userId: number, passwordHash: string): boolean {
    return this.db.prepare('UPDATE users SET password_hash = ? WHERE id = ?').run(passwordHash, userId).changes > 0;
  }

  endSessions(userId: number): void {
    this.db.prepare('UPDATE users SET session_round = session_round + 1 WHERE id = ?').run(userId);
    this.onSessionsEnded(userId);
  }

  /** Nobody comes in any more with what opened the account until now. */
  endAccess(userId: number): void {
    this.db.prepare('UPDATE users SET password_hash = NULL WHERE id = ?').run(userId);
    this.deleteRecoveryCodesForUser(userId);
    this.endSessions(userId);
  }

  /** Sets name and render token; another account that holds the token gets a fresh one. */
  updateIdentity(userId: number, name: string, renderToken: string): void {
    this.atomically(() => {
      this.db
        .prepare('UPDATE users SET render_token = ? WHERE render_token = ? AND id <> ?')
        .run(newToken(), renderToken, userId);
      this.db.prepare('UPDATE users SET name = ?, render_token = ? WHERE id = ?').run(name, renderToken, userId);
    });
  }

  createRecoveryCode(userId: number, codeHash: string, expiresAt: string): RecoveryCodeRecord {
    return this.db
      .prepare<[number, string, string], RecoveryCodeRecord>(
        'INSERT INTO user_recovery_codes (user_id, code_hash, expires_at) VALUES (?, ?, ?) RETURNING *',
      )
      .get(userId, codeHash, expiresAt)!;
  }

  deleteRecoveryCodesForUser(userId: number): void {
    this.db.prepare('DELETE FROM user_recovery_codes WHERE user_id = ?').run(userId);
  }

  /**
   * The codes not used yet, expired ones among them, of whoever registered with this address, in capitals or not.
   * Strangers can add accounts to these, and each code takes a while to compare.
   */
  getActiveRecoveryCodes(address: string): RecoveryCodeRecord[] {
    const sql = `
      SELECT c.* FROM user_recovery_codes c JOIN users u ON u.id = user_id
      WHERE email = @address COLLATE NOCASE AND used_at IS NULL ORDER BY email = @address DESC, u.id LIMIT 5`;
    return this.db.prepare<{ address: string }, RecoveryCodeRecord>(sql).all({ address });
  }

  /** Spends a code; false when it is spent or replaced already. */
  markRecoveryCodeUsed(codeId: number): boolean {
    return (
      this.db
        .prepare('UPDATE user_recovery_codes SET used_at = CURRENT_TIMESTAMP WHERE id = ? AND used_at IS NULL')
        .run(codeId).changes > 0
    );
  }

  delete(userId: number): boolean {
    const isDeleted = this.atomically(() => {
      this.db.prepare('DELETE FROM team_members WHERE user_id = ?').run(userId);
      this.db.prepare('DELETE FROM oauth_providers WHERE user_id = ?').run(userId);
      return this.db.prepare('DELETE FROM users WHERE id = ?').run(userId).changes > 0;
    });
    if (isDeleted) this.onSessionsEnded(userId);
    return isDeleted;
  }
}
