/**
 * What the routes below `/api/admin/mail` answer about templates and broadcasts. Times are "YYYY-MM-DD HH:MM:SS" in UTC.
 */

/** `GET templates` answers `{ templates }`, `POST` (201) and `PUT :id` `{ template }`. */
export interface MailTemplate {
  id: number;
  name: string;
  subject: string;
  html: string;
  text: string | null;
  createdAt: string;
  updatedAt: string;
}

/** What `POST templates` takes, and `PUT templates/:id`, where a field that is missing stays as it is. */
export interface TemplateEntry {
  name?: string;
  subject?: string;
  html?: string;
  /** Made from the HTML when it is missing. */
  text?: string;
}

/** `GET audiences` answers `{ audiences }`. */
export interface MailAudience {
  key: 'all_users' | 'contacts' | 'all' | 'manual';
  label: string;
  /** Who has left is still counted; null for a list that the administrator writes. */
  count: number | null;
}

/** `GET campaigns` answers `{ campaigns }`, newest first. */
export interface MailCampaign {
  id: number;
  name: string;
  subject: string;
  audience: string;
  /** `paused`: some are still queued, and a resume reaches them. */
  status: 'queued' | 'sending' | 'paused' | 'failed' | 'completed';
  totalCount: number;
  sentCount: number;
  failedCount: number;
  suppressedCount: number;
  /** Who is still queued, or on the way. */
  waitingCount: number;
  /** How many haven't got it, and why, in words for people; null when everybody has. */
  unreached: string | null;
  startedAt: string | null;
  completedAt: string | null;
  createdAt: string;
  senderName: string | null;
  senderEmail: string | null;
}

/** `GET campaigns/:id` answers `{ campaign }`. */
export interface FullCampaign extends MailCampaign {
  html: string;
  text: string | null;
  recipients: CampaignRecipient[];
}

export interface CampaignRecipient {
  id: number;
  email: string;
  name: string | null;
  /** `suppressed`: has left the broadcasts, and got nothing. */
  status: 'queued' | 'sending' | 'sent' | 'failed' | 'suppressed';
  attempts: number;
  providerMessageId: string | null;
  error: string | null;
  sentAt: string | null;
  createdAt: string;
}

/** What `POST campaigns/send` takes. Without a sender, the default one sends. */
export interface CampaignEntry {
  accountId?: number | string | null;
  name?: string;
  subject: string;
  /** May hold `{{name}}`, `{{email}}` and `{{unsubscribe_url}}`. */
  html: string;
  text?: string;
  audience?: MailAudience['key'];
  /** Of the audience `manual`: a list, or one text with an address a line. */
  recipients?: string | (string | { name?: string; email: string })[];
  templateId?: number | string | null;
}

/**
 * `POST campaigns/send` (201, with `sent` beside the rest) and `POST campaigns/:id/resume` answer after the last mail.
 * That can be longer than a proxy or browser waits; the delivery goes on all the same.
 */
export interface DeliveryAnswer {
  campaign: FullCampaign;
  sentCount: number;
  failedCount: number;
  recipientCount: number;
}
