/*
 * Turns what an administrator typed into the values of a sender's row, which `SenderAccounts` then
 * writes. A first entry gets defaults for what it lacks, while a change falls back on the stored
 * row field by field. Both encrypt passwords with the vault, and both throw on a bad value before
 * anything is written.
 */
import type { SenderRow, WrittenSender } from '../../../repositories/mail/SenderRepository.ts';
import { refusal } from '../../../utils/errors.ts';
import { asText } from '../../../utils/looseValues.ts';
import { assertEmail, type Entry, firstName, toBoolean, toPort, typed } from '../entries.ts';
import type { MailVault } from '../MailVault.ts';

const SMTP_PORT = 587;
const IMAP_PORT = 993;
const MAILBOX = 'INBOX';

/**
 * Empty means no reply address, and must not reach `assertEmail`, which would refuse it.
 */
const replyAddress = (value: unknown): string | null => (value ? assertEmail(value, 'Reply-to email') : null);

/** A sender as an administrator fills it in for the first time. */
export function newSender(entry: Entry, vault: MailVault): WrittenSender {
  const email = assertEmail(entry.email, 'Sender email');
  const displayName = firstName(entry.displayName, entry.name, email);
  const smtpHost = typed(entry.smtpHost);
  const smtpUser = typed(entry.smtpUser || email);
  // An empty password encrypts to nothing, which the check below then refuses.
  const smtpPassword = vault.encrypt(asText(entry.smtpPassword));
  if (!smtpHost) throw refusal('SMTP host is required');
  if (!smtpUser) throw refusal('SMTP username is required');
  if (!smtpPassword) throw refusal('SMTP password is required');
  // IMAP is optional: without a host or a password these stay null, though the user is still taken
  // from SMTP.
  return {
    name: firstName(entry.name, displayName),
    email,
    display_name: displayName,
    reply_to: replyAddress(entry.replyTo),
    smtp_host: smtpHost,
    smtp_port: toPort(entry.smtpPort, SMTP_PORT),
    smtp_secure: Number(toBoolean(entry.smtpSecure)),
    smtp_user: smtpUser,
    smtp_password_encrypted: smtpPassword,
    imap_host: typed(entry.imapHost) || null,
    imap_port: toPort(entry.imapPort, IMAP_PORT),
    imap_secure: Number(toBoolean(entry.imapSecure, true)),
    imap_user: typed(entry.imapUser || smtpUser) || null,
    imap_password_encrypted: vault.encrypt(asText(entry.imapPassword)),
    imap_mailbox: typed(entry.imapMailbox) || MAILBOX,
    is_default: Number(toBoolean(entry.isDefault)),
    is_enabled: 1,
  };
}

/** A stored sender after a change: what the entry doesn't name stays, and so does a password that is left empty. */
export function changedSender(entry: Entry, stored: SenderRow, vault: MailVault): WrittenSender {
  // Only `undefined` counts as not named. `null` and an empty text are named, and so clear a field
  // such as `imapHost`.
  const has = (key: string) => entry[key] !== undefined;
  const text = (key: string, kept: string | null) => (has(key) ? typed(entry[key]) : (kept ?? ''));
  const smtpHost = text('smtpHost', stored.smtp_host);
  const smtpUser = text('smtpUser', stored.smtp_user);
  // A host that is emptied is refused rather than replaced by the stored one.
  if (!smtpHost || !smtpUser) throw refusal('SMTP host and username are required');
  // The stored value is the fallback of each reading, so a port of `none` leaves 25 at 25. A new
  // display name without a `name` becomes the name too.
  return {
    name: firstName(entry.name, entry.displayName, stored.name),
    email: entry.email ? assertEmail(entry.email, 'Sender email') : stored.email,
    display_name: firstName(entry.displayName, entry.name, stored.display_name, stored.name),
    reply_to: has('replyTo') ? replyAddress(entry.replyTo) : stored.reply_to,
    smtp_host: smtpHost,
    smtp_port: toPort(entry.smtpPort, stored.smtp_port),
    smtp_secure: Number(toBoolean(entry.smtpSecure, Boolean(stored.smtp_secure))),
    smtp_user: smtpUser,
    smtp_password_encrypted: vault.encrypt(asText(entry.smtpPassword)) ?? stored.smtp_password_encrypted,
    imap_host: text('imapHost', stored.imap_host) || null,
    imap_port: toPort(entry.imapPort, stored.imap_port || IMAP_PORT),
    imap_secure: Number(toBoolean(entry.imapSecure, Boolean(stored.imap_secure))),
    imap_user: text('imapUser', stored.imap_user) || null,
    imap_password_encrypted: vault.encrypt(asText(entry.imapPassword)) ?? stored.imap_password_encrypted,
    imap_mailbox: text('imapMailbox', stored.imap_mailbox) || MAILBOX,
    is_default: Number(toBoolean(entry.isDefault, Boolean(stored.is_default))),
    is_enabled: has('isEnabled') ? Number(toBoolean(entry.isEnabled)) : stored.is_enabled,
  };
}
