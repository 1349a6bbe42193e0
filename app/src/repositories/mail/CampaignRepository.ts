import { randomBytes } from 'node:crypto';
import type { CampaignRecipient, FullCampaign, MailCampaign } from '../../../shared/mail/broadcasts.ts';
import type { Connection } from '../../database/connection.ts';
import type { Reader } from './AudienceRepository.ts';

interface NewCampaign {
  accountId: number;
  /** Left out when it is gone meanwhile; so is the administrator. */
  templateId: number | null;
  createdBy: number | null;
  name: string;
  subject: string;
  html: string;
  text: string;
  audience: string;
}

/** A campaign in numbers, with the reasons why somebody hasn't got it. */
export interface CampaignSummary extends Omit<MailCampaign, 'waitingCount' | 'unreached'> {
  /** Why most of them failed, and how many those are. */
  failedFor: string | null;
  failedForIt: number | null;
  waitsFor: string | null;
}

/** What a delivery needs of its campaign. */
export interface CampaignRow {
  id: number;
  account_id: number;
  subject: string;
  html_body: string;
  text_body: string;
  created_by: number | null;
}

export interface QueuedRecipient {
  id: number;
  email: string;
  name: string | null;
  unsubscribe_token: string;
}

/** The numbers are stored when a delivery ends; until then they are counted. */
const soFar = (status: CampaignRecipient['status']) => `iif(c.status = 'sending',
  (SELECT count(*) FROM mail_campaign_recipients r WHERE campaign_id = c.id AND r.status = '${status}'), ${status}_count)`;

/** Most mail servers name the reader whom they refuse: it is one reason all the same. */
const REASON = "replace(r.error, r.email, '…')";
const ofMostFailures = (told: string) => `(SELECT ${told} FROM mail_campaign_recipients r
  WHERE campaign_id = c.id AND r.status = 'failed' GROUP BY ${REASON} ORDER BY count(*) DESC, max(r.id) DESC LIMIT 1)`;

const SUMMARY = `
  c.id, c.name, c.subject, audience_key AS audience, status, total_count AS totalCount,
  ${soFar('sent')} AS sentCount, ${soFar('failed')} AS failedCount, ${soFar('suppressed')} AS suppressedCount,
  ${ofMostFailures(REASON)} AS failedFor, ${ofMostFailures('count(*)')} AS failedForIt, waits_for AS waitsFor,
  started_at AS startedAt, completed_at AS completedAt, c.created_at AS createdAt,
  display_name AS senderName, email AS senderEmail`;
const FROM = 'FROM mail_campaigns c LEFT JOIN mail_accounts a ON a.id = c.account_id';
const TOKEN_BYTES = 24;

/** Broadcasts, and what became of each of their recipients. */
export class CampaignRepository {
  constructor(private readonly db: Connection) {}

  /** Newest first. */
  list(): CampaignSummary[] {
    return this.db
      .prepare<[], CampaignSummary>(`SELECT ${SUMMARY} ${FROM} ORDER BY c.created_at DESC, c.id DESC`)
      .all();
  }

  find(id: number): (CampaignSummary & Pick<FullCampaign, 'html' | 'text'>) | undefined {
    const sql = `SELECT ${SUMMARY}, html_body AS html, text_body AS text ${FROM} WHERE c.id = ?`;
    return this.db.prepare<[number], CampaignSummary & Pick<FullCampaign, 'html' | 'text'>>(sql).get(id);
  }

  recipients(campaignId: number): CampaignRecipient[] {
    const sql = `
      SELECT id, email, name, status, attempts, provider_message_id AS providerMessageId, error, sent_at AS sentAt,
        created_at AS createdAt
      FROM mail_campaign_recipients WHERE campaign_id = ? ORDER BY id`;
    return this.db.prepare<[number], CampaignRecipient>(sql).all(campaignId);
  }

  /** A campaign with all its recipients, or nothing. Whoever has left the broadcasts is marked at once. */
  create(campaign: NewCampaign, recipients: Reader[]): number {
    return this.db.transaction(() => {
      const id = this.insert(campaign);
      this.insertRecipients(id, recipients);
      const sql = `UPDATE mail_campaigns SET (total_count, suppressed_count) = (
        SELECT count(*), count(*) FILTER (WHERE status = 'suppressed')
        FROM mail_campaign_recipients WHERE campaign_id = @id) WHERE id = @id`;
      this.db.prepare(sql).run({ id });
      return id;
    })();
  }

  private insert(campaign: NewCampaign): number {
    const sql = `
      INSERT INTO mail_campaigns
        (account_id, template_id, created_by, name, subject, html_body, text_body, audience_key, status, started_at)
      VALUES (@accountId, (SELECT id FROM mail_templates WHERE id = @templateId),
        (SELECT id FROM users WHERE id = @createdBy), @name, @subject, @html, @text, @audience, 'sending', CURRENT_TIMESTAMP)`;
    return Number(this.db.prepare(sql).run(campaign).lastInsertRowid);
  }

  private insertRecipients(campaignId: number, recipients: Reader[]): void {
    const tokens = randomBytes(TOKEN_BYTES * recipients.length);
    const rows = recipients.map(({ email, name }, index) => {
      const token = tokens.subarray(index * TOKEN_BYTES, (index + 1) * TOKEN_BYTES);
      return { email, name, token: token.toString('base64url') };
    });
    const sql = `
      INSERT INTO mail_campaign_recipients (campaign_id, email, name, unsubscribe_token, status)
      SELECT ?, value ->> 'email', value ->> 'name', value ->> 'token',
        iif(EXISTS (SELECT 1 FROM mail_suppressions WHERE email = value ->> 'email'), 'suppressed', 'queued')
      FROM json_each(?) ORDER BY key`;
    this.db.prepare(sql).run(campaignId, JSON.stringify(rows));
  }

  toDeliver(id: number): CampaignRow | undefined {
    const sql = `
      SELECT id, account_id, subject, html_body, coalesce(text_body, '') AS text_body, created_by
      FROM mail_campaigns WHERE id = ?`;
    return this.db.prepare<[number], CampaignRow>(sql).get(id);
  }

  /** Whoever was tried before stands at the end: some addresses are put off each time. */
  queued(campaignId: number): QueuedRecipient[] {
    const sql = `
      SELECT id, email, name, unsubscribe_token FROM mail_campaign_recipients
      WHERE campaign_id = ? AND status = 'queued' ORDER BY attempts, id`;
    return this.db.prepare<[number], QueuedRecipient>(sql).all(campaignId);
  }

  begin(id: number): void {
    const sql = `
      UPDATE mail_campaigns SET status = 'sending', started_at = coalesce(started_at, CURRENT_TIMESTAMP),
        completed_at = NULL, waits_for = NULL, updated_at = CURRENT_TIMESTAMP
      WHERE id = ?`;
    this.db.prepare(sql).run(id);
  }

  /** False when another delivery has taken this recipient, or when they have left the broadcasts. */
  claim(recipientId: number): boolean {
    this.leaveOut(recipientId);
    const sql = `
      UPDATE mail_campaign_recipients
      SET status = 'sending', attempts = attempts + 1, error = NULL, updated_at = CURRENT_TIMESTAMP
      WHERE id = ? AND status = 'queued'`;
    return this.db.prepare(sql).run(recipientId).changes > 0;
  }

  /** Nobody who has left gets another mail, however long it has been waiting. */
  private leaveOut(recipientId: number): void {
    const sql = `
      UPDATE mail_campaign_recipients SET status = 'suppressed', updated_at = CURRENT_TIMESTAMP
      WHERE id = ? AND status = 'queued' AND email IN (SELECT email FROM mail_suppressions)`;
    this.db.prepare(sql).run(recipientId);
  }

  markSent(recipientId: number, messageId: string): void {
    const sql = `
      UPDATE mail_campaign_recipients
      SET status = 'sent', provider_message_id = ?, sent_at = CURRENT_TIMESTAMP, updated_at = CURRENT_TIMESTAMP
      WHERE id = ? AND status = 'sending'`;
    this.db.prepare(sql).run(messageId, recipientId);
  }

  markFailed(recipientId: number, error: string): void {
    const sql = `
      UPDATE mail_campaign_recipients SET status = 'failed', error = ?, updated_at = CURRENT_TIMESTAMP
      WHERE id = ? AND status = 'sending'`;
    this.db.prepare(sql).run(error, recipientId);
  }

  /** Nothing has been sent to this recipient: the next delivery tries it again. */
  putBack(recipientId: number, error: string): void {
    const sql = `
      UPDATE mail_campaign_recipients SET status = 'queued', error = ?, updated_at = CURRENT_TIMESTAMP
      WHERE id = ? AND status = 'sending'`;
    this.db.prepare(sql).run(error, recipientId);
  }

  /** Counts what became of the recipients: `paused` while any of them still waits, and for what. */
  finalizeCampaign(id: number, waitsFor: string | null): void {
    const sql = `
      UPDATE mail_campaigns
      SET status = CASE WHEN pending > 0 THEN 'paused' WHEN failed > 0 AND sent = 0 THEN 'failed' ELSE 'completed' END,
        sent_count = sent, failed_count = failed, suppressed_count = suppressed, waits_for = @waitsFor,
        completed_at = iif(pending > 0, NULL, CURRENT_TIMESTAMP), updated_at = CURRENT_TIMESTAMP
      FROM (
        SELECT count(*) FILTER (WHERE status IN ('queued', 'sending')) AS pending,
          count(*) FILTER (WHERE status = 'sent') AS sent, count(*) FILTER (WHERE status = 'failed') AS failed,
          count(*) FILTER (WHERE status = 'suppressed') AS suppressed
        FROM mail_campaign_recipients WHERE campaign_id = @id)
      WHERE id = @id`;
    this.db.prepare(sql).run({ id, waitsFor });
  }

  /**
   * Settles the deliveries that ended with their process, and tells how many there were. Nobody knows whether the mail
   * that was on its way has arrived, so it isn't sent again.
   */
  recoverInterruptedCampaigns(error: string, waitsFor: string): number {
    const sql = `
      SELECT id FROM mail_campaigns c WHERE status = 'sending' OR status = 'paused' AND EXISTS (
        SELECT 1 FROM mail_campaign_recipients r WHERE campaign_id = c.id AND r.status = 'sending')`;
    return this.db.transaction(() => {
      const interrupted = this.db.prepare<[], number>(sql).pluck().all();
      for (const id of interrupted) {
        this.failSending(id, error);
        this.finalizeCampaign(id, waitsFor);
      }
      return interrupted.length;
    })();
  }

  private failSending(campaignId: number, error: string): void {
    const sql = `
      UPDATE mail_campaign_recipients SET status = 'failed', error = ?, updated_at = CURRENT_TIMESTAMP
      WHERE campaign_id = ? AND status = 'sending'`;
    this.db.prepare(sql).run(error, campaignId);
  }
}
