/*
 * Creates, changes, disables and looks up senders, and turns their rows into what administrators
 * see. Entries are checked and their passwords encrypted before a transaction opens. The writes,
 * with any move of the default, then run inside `atomically`, which reads the row again for the
 * answer.
 */
import type { SenderAccount } from '../../../../shared/mail/senders.ts';
import { SenderRepository, type SenderRow } from '../../../repositories/mail/SenderRepository.ts';
import { refusal } from '../../../utils/errors.ts';
import { isNothing, numericReading } from '../../../utils/looseValues.ts';
import type { Entry } from '../entries.ts';
import type { MailFrame } from '../MailFrame.ts';
import { changedSender, newSender } from './senderEntry.ts';

/** The addresses that administrators write from. Exactly one of those in use is the default. */
export class SenderAccounts {
  /**
   * Open to others, since `testAccount` stamps its outcome through it.
   */
  readonly stored: SenderRepository;

  constructor(private readonly frame: MailFrame) {
    this.stored = new SenderRepository(frame.db);
  }

  list(): SenderAccount[] {
    return this.stored.list().map((row) => this.serializeAccount(row));
  }

  create(entry: Entry, createdBy: number | undefined): SenderAccount {
    const sender = newSender(entry, this.frame.vault);
    return this.atomically(() => {
      // The very first sender becomes the default, whatever the entry says.
      if (this.stored.isEmpty()) sender.is_default = 1;
      // The old default gives way before the insert. If that fails, as with an address that exists
      // already, the rollback gives it back its place.
      if (sender.is_default) this.stored.clearDefault();
      return this.stored.create(sender, createdBy ?? null);
    });
  }

  update(accountId: unknown, entry: Entry): SenderAccount {
    const before = this.getAccountRow(accountId);
    // Such a sender signs in with tokens, which this entry can't supply, so even an empty change
    // is refused.
    if (this.stored.microsoftCredential(before.id)) throw refusal('Reconnect this sender from Connect Outlook');
    const sender = changedSender(entry, before, this.frame.vault);
    return this.atomically(() => {
      // Has to come before the update, or it would also clear the flag that the update sets.
      if (sender.is_default) this.stored.clearDefault();
      this.stored.update(before.id, sender);
      return before.id;
    });
  }

  disable(accountId: unknown): SenderAccount {
    const { id } = this.getAccountRow(accountId);
    // Drops the access token from memory; the stored credential isn't touched here.
    this.frame.microsoft.forget(id);
    return this.atomically(() => {
      this.stored.update(id, { is_enabled: 0, is_default: 0 });
      // With the flag gone, this may find a sender that doesn't have it yet, which then becomes
      // the default. When no sender is left in use, there is no heir.
      const heir = this.stored.findDefault();
      if (heir && !heir.is_default) this.stored.update(heir.id, { is_default: 1 });
      return id;
    });
  }

  getAccountRow(accountId: unknown, { enabledOnly = false } = {}): SenderRow {
    const row = this.stored.find(numericReading(accountId));
    // A disabled sender gets the same answer as an unknown one.
    if (!row || (enabledOnly && !row.is_enabled)) throw refusal('Sender account not found', 404);
    return row;
  }

  /** The sender that was chosen, else the default one. */
  chosen(accountId: unknown): SenderRow {
    // A chosen sender that is missing or disabled throws; the default doesn't step in for it.
    if (!isNothing(accountId) && accountId !== '') return this.getAccountRow(accountId, { enabledOnly: true });
    return this.getDefaultAccountRow();
  }

  getDefaultAccountRow(): SenderRow {
    const row = this.stored.findDefault();
    if (!row) throw refusal('Add an active sender account before sending mail');
    return row;
  }

  /** As administrators see it: without its credentials. */
  serializeAccount(row: SenderRow): SenderAccount {
    // Passwords show only as whether there is one.
    return {
      id: row.id,
      name: row.name,
      email: row.email,
      displayName: row.display_name || row.name,
      replyTo: row.reply_to ?? '',
      smtpHost: row.smtp_host,
      smtpPort: row.smtp_port,
      smtpSecure: Boolean(row.smtp_secure),
      smtpUser: row.smtp_user,
      hasSmtpPassword: Boolean(row.smtp_password_encrypted),
      microsoft: this.stored.microsoftCredential(row.id) !== undefined,
      imapHost: row.imap_host ?? '',
      imapPort: row.imap_port || 993,
      imapSecure: Boolean(row.imap_secure),
      imapUser: row.imap_user ?? '',
      hasImapPassword: Boolean(row.imap_password_encrypted),
      imapMailbox: row.imap_mailbox || 'INBOX',
      isDefault: Boolean(row.is_default),
      isActive: Boolean(row.is_enabled),
      isEnabled: Boolean(row.is_enabled),
      status: statusOf(row),
      lastTestedAt: row.last_tested_at,
      lastSyncAt: row.last_sync_at,
      lastSyncError: row.last_sync_error || missingMailsOf(row),
      createdAt: row.created_at,
      updatedAt: row.updated_at,
    };
  }

  private atomically(work: () => number): SenderAccount {
    // `work` returns the id of the sender that it wrote. If it throws, all its writes are undone.
    return this.serializeAccount(this.getAccountRow(this.frame.db.transaction(work)()));
  }
}

/** The others came. */
function missingMailsOf({ missing_mails }: SenderRow): string | null {
  // The column holds a JSON list, of which only the length counts: 3 entries give "3 mails are
  // missing".
  const { length } = JSON.parse(missing_mails);
  if (length === 0) return null;
  const [mails, them] = length === 1 ? ['1 mail is', 'it'] : [`${length} mails are`, 'them'];
  return `${mails} missing: the mail server refused ${them}, or reading took too long. Each sync asks for ${them} again.`;
}

function statusOf(row: SenderRow): SenderAccount['status'] {
  // An error outweighs an earlier test that went well. Missing mails alone don't count here, so a
  // sender can be `ready` and still have a `lastSyncError`.
  if (row.last_sync_error) return 'error';
  return row.last_tested_at ? 'ready' : 'configured';
}
