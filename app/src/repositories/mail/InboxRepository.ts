import type { MailOverview } from '../../../shared/mail/inbox.ts';
import type { Connection } from '../../database/connection.ts';
import type { Contact } from '../ContactRepository.ts';
import type { MailMessage } from './MessageRepository.ts';

/** When something came, without the thing itself. */
export interface Arrival {
  id: number;
  date: string;
  /** How long its texts are. */
  bytes: number;
}

type ListedMail = Pick<
  MailMessage,
  | 'id'
  | 'account_id'
  | 'thread_key'
  | 'from_name'
  | 'from_email'
  | 'reply_to_email'
  | 'subject'
  | 'text_body'
  | 'html_body'
  | 'is_read'
> & { date: string; account_name: string | null };

/** A message with the names that its sender has today. */
export type ThreadRow = MailMessage & { account_display_name: string | null; account_email: string | null };

const PAGE = 200;
const DATE = 'coalesce(received_at, created_at)';

/** Reads contact messages and e-mail as the mail desk shows them. Lists come in pieces: they can be long. */
export class InboxRepository {
  constructor(private readonly db: Connection) {}

  overview(): MailOverview {
    return this.db
      .prepare<[], MailOverview>(`
        WITH counted AS (SELECT
          (SELECT count(*) FROM contacts WHERE is_read = 0) AS unreadContacts,
          (SELECT count(*) FROM mail_messages WHERE direction = 'inbound' AND is_read = 0) AS unreadEmail)
        SELECT unreadContacts + unreadEmail AS unread, unreadContacts, unreadEmail,
          (SELECT count(*) FROM mail_accounts WHERE is_enabled = 1) AS activeSenders,
          (SELECT count(*) FROM mail_campaigns WHERE status = 'completed' AND sent_count > 0) AS sentCampaigns,
          (SELECT count(*) FROM users) AS totalUsers
        FROM counted`)
      .get()!;
  }

  /** What came before the given one, newest first: a page of it. */
  contactsBefore({ date, id }: Arrival): Arrival[] {
    const sql = `
      SELECT id, created_at AS date, octet_length(message) AS bytes FROM contacts WHERE (created_at, id) < (?, ?)
      ORDER BY created_at DESC, id DESC LIMIT ${PAGE}`;
    return this.db.prepare<[string, number], Arrival>(sql).all(date, id);
  }

  mailsBefore({ date, id }: Arrival): Arrival[] {
    // Dates stand behind the texts: only an index has them at hand.
    const sql = `
      SELECT id, date, (
        SELECT coalesce(octet_length(text_body), 0) + coalesce(octet_length(html_body), 0)
        FROM mail_messages m WHERE m.id = arrived.id) AS bytes
      FROM (
        SELECT id, ${DATE} AS date FROM mail_messages INDEXED BY idx_mail_messages_arrival
        WHERE direction = 'inbound' AND ${DATE} <= @date AND (${DATE}, id) < (@date, @id)
        ORDER BY ${DATE} DESC, id DESC LIMIT ${PAGE}) arrived
      ORDER BY date DESC, id DESC`;
    return this.db.prepare<Pick<Arrival, 'date' | 'id'>, Arrival>(sql).all({ date, id });
  }

  contacts(ids: number[]): Contact[] {
    const sql = 'SELECT * FROM contacts WHERE id IN (SELECT value FROM json_each(?))';
    return this.db.prepare<[string], Contact>(sql).all(JSON.stringify(ids));
  }

  setContactRead(id: number, isRead: boolean): boolean {
    return this.db.prepare('UPDATE contacts SET is_read = ? WHERE id = ?').run(Number(isRead), id).changes > 0;
  }

  /** The HTML only where there is no text. */
  mails(ids: number[]): ListedMail[] {
    const sql = `
      SELECT m.id, account_id, thread_key, from_name, from_email, reply_to_email, subject, text_body, is_read,
        iif(text_body IS NULL, html_body, NULL) AS html_body,
        coalesce(received_at, m.created_at) AS date, a.name AS account_name
      FROM mail_messages m LEFT JOIN mail_accounts a ON a.id = account_id
      WHERE m.id IN (SELECT value FROM json_each(?))`;
    return this.db.prepare<[string], ListedMail>(sql).all(JSON.stringify(ids));
  }

  /** How many mails went out in each of these threads. */
  sentIn(threadKeys: string[]): Map<string, number> {
    const sql = `
      SELECT thread_key, count(*) FROM mail_messages INDEXED BY idx_mail_messages_sent
      WHERE thread_key IN (SELECT value FROM json_each(?)) AND direction = 'outbound' AND status = 'sent'
      GROUP BY thread_key`;
    return new Map(this.db.prepare<[string], [string, number]>(sql).raw().all(JSON.stringify(threadKeys)));
  }

  /** The messages of a thread, oldest first. */
  thread(threadKey: string): number[] {
    const sql = `
      SELECT id FROM mail_messages WHERE thread_key = ?
      ORDER BY julianday(coalesce(received_at, sent_at, created_at)), id`;
    return this.db.prepare<[string], number>(sql).pluck().all(threadKey);
  }

  threadMessage(id: number): ThreadRow | undefined {
    const sql = `
      SELECT m.*, a.display_name AS account_display_name, a.email AS account_email
      FROM mail_messages m LEFT JOIN mail_accounts a ON a.id = m.account_id WHERE m.id = ?`;
    return this.db.prepare<[number], ThreadRow>(sql).get(id);
  }
}
