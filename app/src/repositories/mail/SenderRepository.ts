import type { Connection } from '../../database/connection.ts';

/** A sender as it is stored. Rows are never deleted: messages and broadcasts keep pointing at them. */
export interface SenderRow {
  id: number;
  name: string;
  email: string;
  display_name: string | null;
  reply_to: string | null;
  smtp_host: string;
  smtp_port: number;
  smtp_secure: number;
  smtp_user: string;
  /** Empty for senders that are signed in through Microsoft. */
  smtp_password_encrypted: string;
  imap_host: string | null;
  imap_port: number | null;
  imap_secure: number;
  imap_user: string | null;
  imap_password_encrypted: string | null;
  imap_mailbox: string;
  is_default: number;
  is_enabled: number;
  last_tested_at: string | null;
  last_sync_at: string | null;
  last_sync_error: string | null;
  /** How far which mailbox was read; null before the first time. */
  synced_mailbox: string | null;
  synced_to: number | null;
  /** The numbers of those that couldn't be had, as JSON. */
  missing_mails: string;
  created_by: number | null;
  created_at: string;
  updated_at: string;
}

export type WrittenSender = Omit<
  SenderRow,
  | 'id'
  | 'created_at'
  | 'updated_at'
  | 'created_by'
  | 'last_tested_at'
  | 'last_sync_at'
  | 'last_sync_error'
  | 'synced_mailbox'
  | 'synced_to'
  | 'missing_mails'
>;

/** What isn't said is as the database has it: no mailbox, not the default, in use. */
type NewSender = Pick<
  WrittenSender,
  'name' | 'email' | 'smtp_host' | 'smtp_port' | 'smtp_user' | 'smtp_password_encrypted'
> &
  Partial<WrittenSender>;

const HAS_MAILBOX = "coalesce(imap_host, '') <> '' AND coalesce(imap_user, '') <> '' AND imap_password_encrypted <> ''";

export class SenderRepository {
  constructor(private readonly db: Connection) {}

  list(): SenderRow[] {
    return this.all('ORDER BY is_enabled DESC, is_default DESC, name COLLATE NOCASE');
  }

  /** Those whose mailbox can be read. */
  withMailbox(): SenderRow[] {
    return this.all(`WHERE is_enabled = 1 AND ${HAS_MAILBOX} ORDER BY id`);
  }

  find(id: number): SenderRow | undefined {
    return this.one('WHERE id = ?', id);
  }

  findByEmail(email: string): SenderRow | undefined {
    return this.one('WHERE email = ?', email);
  }

  findDefault(): SenderRow | undefined {
    return this.one('WHERE is_enabled = 1 ORDER BY is_default DESC, id LIMIT 1');
  }

  isEmpty(): boolean {
    return this.one('LIMIT 1') === undefined;
  }

  create(sender: NewSender, createdBy: number | null): number {
    const row = { ...sender, created_by: createdBy };
    const columns = Object.keys(row);
    const sql = `INSERT INTO mail_accounts (${columns.join(', ')}) VALUES (${columns.map((name) => `@${name}`).join(', ')})`;
    return Number(this.db.prepare(sql).run(row).lastInsertRowid);
  }

  update(id: number, change: Partial<SenderRow>): void {
    const columns = Object.keys(change).map((column) => `${column} = @${column}`);
    const sql = `UPDATE mail_accounts SET ${columns.join(', ')}, updated_at = CURRENT_TIMESTAMP WHERE id = @id`;
    this.db.prepare(sql).run({ ...change, id });
  }

  /** Only one may carry the mark. */
  clearDefault(): void {
    this.db.prepare('UPDATE mail_accounts SET is_default = 0 WHERE is_default = 1').run();
  }

  stampTest(id: number, error: string | null): void {
    this.stamp('last_tested_at', id, error);
  }

  stampSync(id: number, error: string | null): void {
    this.stamp('last_sync_at', id, error);
  }

  /** What a sender that is signed in through Microsoft has in place of a password. */
  microsoftCredential(id: number): { refresh_token_encrypted: string } | undefined {
    return this.db
      .prepare<[number], { refresh_token_encrypted: string }>(
        'SELECT refresh_token_encrypted FROM mail_microsoft_credentials WHERE account_id = ?',
      )
      .get(id);
  }

  keepMicrosoftCredential(id: number, encrypted: string): void {
    const sql = `INSERT INTO mail_microsoft_credentials VALUES (?, ?)
      ON CONFLICT(account_id) DO UPDATE SET refresh_token_encrypted = excluded.refresh_token_encrypted`;
    this.db.prepare(sql).run(id, encrypted);
  }

  /** False when it is another one by now. */
  replaceMicrosoftCredential(id: number, former: string, next: string): boolean {
    const sql = `UPDATE mail_microsoft_credentials SET refresh_token_encrypted = @next
      WHERE account_id = @id AND refresh_token_encrypted = @former`;
    return this.db.prepare(sql).run({ id, former, next }).changes > 0;
  }

  private stamp(column: 'last_tested_at' | 'last_sync_at', id: number, error: string | null): void {
    const sql = `UPDATE mail_accounts SET ${column} = CURRENT_TIMESTAMP, last_sync_error = ?, updated_at = CURRENT_TIMESTAMP WHERE id = ?`;
    this.db.prepare(sql).run(error, id);
  }

  private all(which: string): SenderRow[] {
    return this.db.prepare<[], SenderRow>(`SELECT * FROM mail_accounts ${which}`).all();
  }

  private one(which: string, ...values: unknown[]): SenderRow | undefined {
    return this.db.prepare<unknown[], SenderRow>(`SELECT * FROM mail_accounts ${which}`).get(...values);
  }
}
