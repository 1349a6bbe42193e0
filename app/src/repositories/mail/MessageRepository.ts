import type { Connection } from '../../database/connection.ts';

/** An e-mail as it is stored: one that came to a sender's mailbox, or one that was sent from here. */
export interface MailMessage {
  id: number;
  account_id: number | null;
  contact_id: number | null;
  campaign_id: number | null;
  campaign_recipient_id: number | null;
  direction: 'inbound' | 'outbound';
  /** Where it lies on the mail server; of inbound ones only. The number is null once the server has forgotten it. */
  mailbox: string | null;
  imap_uid: number | null;
  message_id: string | null;
  in_reply_to: string | null;
  references_json: string | null;
  thread_key: string;
  from_name: string | null;
  from_email: string | null;
  to_json: string;
  cc_json: string;
  reply_to_email: string | null;
  subject: string;
  text_body: string | null;
  html_body: string | null;
  is_read: number;
  status: 'received' | 'sent' | 'failed';
  error: string | null;
  provider_response_json: string | null;
  received_at: string | null;
  sent_at: string | null;
  created_by: number | null;
  created_at: string;
}

export type InboundMessage = Pick<
  MailMessage,
  | 'account_id'
  | 'mailbox'
  | 'imap_uid'
  | 'message_id'
  | 'in_reply_to'
  | 'references_json'
  | 'thread_key'
  | 'from_name'
  | 'from_email'
  | 'to_json'
  | 'cc_json'
  | 'reply_to_email'
  | 'subject'
  | 'text_body'
  | 'html_body'
  | 'is_read'
  | 'received_at'
>;

/** What was sent from here, or should have been. */
export type OutboundMessage = Pick<
  MailMessage,
  'account_id' | 'message_id' | 'thread_key' | 'from_name' | 'from_email' | 'to_json' | 'subject' | 'text_body'
> & { status: 'sent' | 'failed' } & Partial<
    Pick<
      MailMessage,
      | 'contact_id'
      | 'campaign_id'
      | 'campaign_recipient_id'
      | 'in_reply_to'
      | 'references_json'
      | 'reply_to_email'
      | 'html_body'
      | 'error'
      | 'provider_response_json'
      | 'created_by'
    >
  >;

export const LONGEST_TEXT = 500_000;
export const LONGEST_HTML = 1_000_000;

export class MessageRepository {
  constructor(private readonly db: Connection) {}

  findInbound(id: number): MailMessage | undefined {
    const sql = "SELECT * FROM mail_messages WHERE id = ? AND direction = 'inbound'";
    return this.db.prepare<[number], MailMessage>(sql).get(id);
  }

  /** False when the message of this number is there already. */
  insertInbound(message: InboundMessage): boolean {
    const fixed = { direction: "'inbound'", status: "'received'" };
    return this.insert(message, fixed, 'ON CONFLICT(account_id, mailbox, imap_uid) DO NOTHING').changes > 0;
  }

  /** An administrator who was deleted while the mail was on its way is left out. */
  insertOutbound(message: OutboundMessage): number {
    const row = {
      ...message,
      text_body: message.text_body?.slice(0, LONGEST_TEXT) ?? null,
      html_body: message.html_body?.slice(0, LONGEST_HTML) ?? null,
      created_by: message.created_by ?? null,
    };
    const fixed = {
      direction: "'outbound'",
      is_read: '1',
      sent_at: "iif(@status = 'sent', CURRENT_TIMESTAMP, NULL)",
      created_by: '(SELECT id FROM users WHERE id = @created_by)',
    };
    return Number(this.insert(row, fixed).lastInsertRowid);
  }

  /** Writes the row, and what SQL says of other columns. */
  private insert(row: object, fixed: Record<string, string>, orElse = '') {
    const given = Object.entries(row).flatMap(([column, value]) =>
      value === undefined ? [] : [[column, `@${column}`]],
    );
    const written: Record<string, string> = { ...Object.fromEntries(given), ...fixed };
    const sql = `INSERT INTO mail_messages (${Object.keys(written).join(', ')}) VALUES (${Object.values(written).join(', ')})`;
    return this.db.prepare(`${sql} ${orElse}`).run(row);
  }

  /** Forgets the numbers of a sender's mails, a few at a time: each row is written anew. False when none are left. */
  forgetUids(accountId: number): boolean {
    const sql = `UPDATE mail_messages SET imap_uid = NULL WHERE id IN (
      SELECT id FROM mail_messages WHERE account_id = ? AND imap_uid IS NOT NULL LIMIT 20)`;
    return this.db.prepare(sql).run(accountId).changes > 0;
  }

  /** Gives a message that lost its number the one that it has now; false when there is none like it. */
  renumber(accountId: number, mailbox: string, messageId: string, uid: number): boolean {
    const sql = `UPDATE mail_messages SET imap_uid = @uid, mailbox = @mailbox WHERE id = (
      SELECT id FROM mail_messages
      WHERE message_id = @messageId AND account_id = @accountId AND direction = 'inbound' AND imap_uid IS NULL
      ORDER BY id LIMIT 1)`;
    return this.db.prepare(sql).run({ accountId, mailbox, messageId, uid }).changes > 0;
  }

  /** The thread of a stored message, of any direction and sender. */
  threadOf(messageId: string): string | undefined {
    const sql = 'SELECT thread_key FROM mail_messages WHERE message_id = ? ORDER BY id LIMIT 1';
    return this.db.prepare<[string], string>(sql).pluck().get(messageId);
  }

  setRead(id: number, isRead: boolean): boolean {
    const sql = "UPDATE mail_messages SET is_read = ? WHERE id = ? AND direction = 'inbound'";
    return this.db.prepare(sql).run(Number(isRead), id).changes > 0;
  }
}
