/*
 * Turns a sender's entry from the server into the one shape that the desk works with, and tells
 * whether a sender is ready and how it is labelled. Names in camel case and with underscores are
 * both read, and what is absent gets a default, so other code needn't check for either.
 */
import { firstPresent, type Loose, textOf } from '../desk/reading.ts';

export interface DeskSender {
  id: number;
  displayName: string;
  email: string;
  replyTo: string;
  isDefault: boolean;
  isActive: boolean;
  status: string;
  smtpHost: string;
  smtpPort: number;
  smtpSecure: boolean;
  smtpUser: string;
  /**
   * Only whether a password is stored is known here, not the password.
   */
  hasSmtpPassword: boolean;
  /** Empty: incoming mail isn't read. */
  imapHost: string;
  imapPort: number;
  imapSecure: boolean;
  imapUser: string;
  hasImapPassword: boolean;
  lastSyncAt: string;
  lastSyncError: string;
  /** Signed in through Microsoft: it only sends, and can't be edited. */
  microsoft: boolean;
}

export function normalizeAccount(entry: Loose): DeskSender {
  // Only null or undefined brings the default. If firstPresent finds 0 for isActive, the result is
  // false, although the default is true.
  const flag = (otherwise: boolean, ...names: string[]) => Boolean(firstPresent(entry, ...names) ?? otherwise);
  // Without a port, 465 is taken for SMTP and 993 for IMAP. Without a status, a verified entry
  // counts as ready and another one as configured.
  return {
    id: entry.id as number,
    displayName: textOf(entry, 'displayName', 'display_name', 'name') || 'Torva',
    email: textOf(entry, 'email', 'address'),
    replyTo: textOf(entry, 'replyTo', 'reply_to'),
    isDefault: flag(false, 'isDefault', 'is_default'),
    isActive: flag(true, 'isActive', 'is_active', 'is_enabled'),
    status: textOf(entry, 'status', 'testStatus', 'test_status') || (entry.verified ? 'ready' : 'configured'),
    smtpHost: textOf(entry, 'smtpHost', 'smtp_host'),
    smtpPort: Number(textOf(entry, 'smtpPort', 'smtp_port') || 465),
    smtpSecure: flag(true, 'smtpSecure', 'smtp_secure'),
    smtpUser: textOf(entry, 'smtpUser', 'smtp_user'),
    hasSmtpPassword: flag(false, 'hasSmtpPassword', 'has_smtp_password'),
    imapHost: textOf(entry, 'imapHost', 'imap_host'),
    imapPort: Number(textOf(entry, 'imapPort', 'imap_port') || 993),
    imapSecure: flag(true, 'imapSecure', 'imap_secure'),
    imapUser: textOf(entry, 'imapUser', 'imap_user'),
    hasImapPassword: flag(false, 'hasImapPassword', 'has_imap_password'),
    lastSyncAt: textOf(entry, 'lastSyncAt', 'last_sync_at'),
    lastSyncError: textOf(entry, 'lastSyncError', 'last_sync_error'),
    microsoft: entry.microsoft === true,
  };
}

const READY = ['ready', 'verified', 'ok', 'connected', 'success'];

/**
 * Case doesn't matter: "Verified" is ready, "configured" isn't. A disabled sender isn't ready,
 * whatever its status.
 */
export const isReady = ({ isActive, status }: DeskSender) => isActive && READY.includes(status.toLowerCase());

export const accountLabel = ({ displayName, email }: DeskSender) => `${displayName} <${email}>`;
