/**
 * What the routes below `/api/admin/mail` answer about the inbox: messages of the website's contact page and e-mail in
 * one list. Times are ISO 8601 or "YYYY-MM-DD HH:MM:SS", both in UTC.
 */

/** `GET overview` answers `{ overview }`. */
export interface MailOverview {
  /** The two that follow, together. */
  unread: number;
  unreadContacts: number;
  unreadEmail: number;
  activeSenders: number;
  sentCampaigns: number;
  totalUsers: number;
}

/** What an entry of the list and its thread both tell. */
export interface InboxMessage {
  sourceType: 'contact' | 'email';
  id: number;
  /** The sender whose mailbox it came to; null for contact messages. */
  accountId: number | null;
  senderName: string;
  senderEmail: string;
  /** Whom an answer goes to: often the sender, but a mail can ask for another address. */
  replyEmail: string;
  subject: string;
  isRead: boolean;
  date: string;
}

/** `GET inbox` answers `{ items }`: all of them, newest first. */
export interface InboxItem extends InboxMessage {
  /** Of e-mail only. */
  accountName?: string | null;
  /** The whole text, up to 500,000 characters. */
  preview: string;
  replied: boolean;
  replyCount: number;
}

export interface MailAddress {
  name: string;
  email: string;
}

/** One message of a thread. */
export interface ThreadMessage {
  /** `contact-<id>` for the message of the contact page that a thread begins with. */
  id: number | string;
  direction: 'inbound' | 'outbound';
  fromName: string;
  fromEmail: string;
  to?: MailAddress[];
  subject?: string;
  text: string;
  /** As it came from outside: show it in a sandboxed frame only. */
  html: string | null;
  date: string;
  /** `failed`: nobody got it, and `error` says why. */
  status: 'received' | 'sent' | 'failed';
  error?: string | null;
}

/** `GET inbox/:sourceType/:id` answers `{ message, replies }`: the rest of the thread stands beside the message. */
export interface InboxThread extends InboxMessage {
  body: string;
  /** Of e-mail only. */
  html?: string | null;
  createdAt: string;
  /** All of it, oldest first. */
  thread: Iterable<ThreadMessage>;
}

/**
 * What `POST inbox/:sourceType/:id/reply` takes; it answers `{ success: true, message: ThreadMessage }`. Without a sender,
 * the one that got the message answers it. One of `text` and `html` is needed.
 */
export interface ReplyEntry {
  accountId?: number | string | null;
  subject?: string;
  text?: string;
  html?: string;
}

/** `POST sync` with `{ accountId? }`. One mailbox that fails doesn't keep the others from being read. */
export interface MailSyncResult {
  results: ({ accountId: number; ok: true; synced: number } | { accountId: number; ok: false; error: string })[];
  /** How many new messages there are. */
  synced: number;
}
