/**
 * What the routes below `/api/admin/mail/accounts` answer: the addresses that administrators write from. Failures are
 * `{ error }`, here and on every other route of the mail desk.
 */

/** One sender, never with a password or a token. */
export interface SenderAccount {
  id: number;
  /** Among administrators. */
  name: string;
  email: string;
  /** What readers see beside the address. */
  displayName: string;
  replyTo: string;
  smtpHost: string;
  smtpPort: number;
  /** TLS from the first byte; otherwise as soon as the server offers it. */
  smtpSecure: boolean;
  smtpUser: string;
  hasSmtpPassword: boolean;
  /** Signed in through Microsoft. It can't be edited, only connected anew. */
  microsoft: boolean;
  /** Empty: this sender's mailbox isn't read. */
  imapHost: string;
  imapPort: number;
  imapSecure: boolean;
  imapUser: string;
  hasImapPassword: boolean;
  imapMailbox: string;
  isDefault: boolean;
  isActive: boolean;
  /** The same as `isActive`. */
  isEnabled: boolean;
  /** `error`: the last test, or the last look into the mailbox, failed. `configured`: it was never tested. */
  status: 'error' | 'ready' | 'configured';
  /** This time and the others: "YYYY-MM-DD HH:MM:SS" in UTC. */
  lastTestedAt: string | null;
  lastSyncAt: string | null;
  /** Also that mails of its mailbox are missing, whatever the status. */
  lastSyncError: string | null;
  createdAt: string;
  updatedAt: string;
}

/**
 * What `POST` takes, and `PUT :id`, where a field that is missing stays as it is; so does a password that is empty.
 * Numbers and switches may come as text.
 */
export interface SenderEntry {
  email?: string;
  name?: string;
  displayName?: string;
  replyTo?: string | null;
  smtpHost?: string;
  smtpPort?: number | string;
  smtpSecure?: boolean | string;
  smtpUser?: string;
  smtpPassword?: string;
  imapHost?: string | null;
  imapPort?: number | string;
  imapSecure?: boolean | string;
  imapUser?: string | null;
  imapPassword?: string;
  imapMailbox?: string | null;
  isDefault?: boolean | string;
  /** With `PUT` only. */
  isEnabled?: boolean | string;
}

/** `GET` */
export interface SendersAnswer {
  accounts: SenderAccount[];
}

/** `POST` (201) and `PUT :id`; `DELETE :id`, which disables, adds `success: true`. */
export interface SenderAnswer {
  account: SenderAccount;
}

/** What `POST :id/test` found out; it answers `{ success: true, smtp, imap }`. */
export interface SenderTestResult {
  /** `simulated`: this server only pretends to send. */
  smtp: { ok: boolean; simulated?: true };
  /** `skipped`: the sender has no mailbox that could be read. */
  imap: { ok: boolean; skipped: boolean };
}
