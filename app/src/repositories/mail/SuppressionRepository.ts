/*
 * Finds the recipient behind the token of an unsubscribe link and records that an address has
 * left. The lookup gives the address in lower case, while add stores what it is handed as it
 * stands.
 */
import type { CampaignRecipient } from '../../../shared/mail/broadcasts.ts';
import type { Connection } from '../../database/connection.ts';

/** Whom the link in a broadcast's mail belongs to. */
export interface UnsubscribeRecipient {
  id: number;
  email: string;
  status: CampaignRecipient['status'];
  campaignName: string;
}

/** Who has left the broadcasts. */
export class SuppressionRepository {
  constructor(private readonly db: Connection) {}

  findByToken(token: string): UnsubscribeRecipient | undefined {
    const sql = `
      SELECT r.id, lower(email) AS email, r.status, c.name AS campaignName
      FROM mail_campaign_recipients r JOIN mail_campaigns c ON c.id = campaign_id WHERE unsubscribe_token = ?`;
    return this.db.prepare<[string], UnsubscribeRecipient>(sql).get(token);
  }

  add(email: string): void {
    // Asking twice keeps one row per address: the conflict renews its date and overwrites an
    // earlier reason and source.
    const sql = `
      INSERT INTO mail_suppressions (email, reason, source) VALUES (?, 'unsubscribed', 'campaign')
      ON CONFLICT(email) DO UPDATE SET reason = excluded.reason, source = excluded.source, created_at = CURRENT_TIMESTAMP`;
    this.db.prepare(sql).run(email);
  }
}
