/*
 * Connects an Outlook.com mailbox as a sender account. `begin` starts the sign-in, and `connect`
 * redeems its result, tries the access token over SMTP and only then stores anything. The refresh
 * token is encrypted and stored with the sender, while the access token is handed to
 * `frame.microsoft` under the sender's id.
 */
import type { SenderAccount } from '../../../../shared/mail/senders.ts';
import { refusal } from '../../../utils/errors.ts';
import { assertEmail } from '../entries.ts';
import type { MailFrame } from '../MailFrame.ts';
import type { SenderAccounts } from '../senders/SenderAccounts.ts';
import type { CallbackQuery, MicrosoftMailPending } from './MicrosoftMailOAuth.ts';
import { MICROSOFT_SMTP, microsoftTransport } from './microsoftTransport.ts';

/** Outlook.com mailboxes as senders: their owner signs in at Microsoft, and the server keeps what it may send with. */
export class MicrosoftSenders {
  constructor(
    private readonly frame: MailFrame,
    private readonly senders: SenderAccounts,
  ) {}

  begin(email: unknown, adminId: number): { url: string; pending: MicrosoftMailPending } {
    return this.frame.microsoft.oauth.begin(assertEmail(email, 'Sender email'), adminId);
  }

  /** Nothing is stored unless the mailbox can really send. */
  async connect(
    pending: MicrosoftMailPending | undefined,
    query: CallbackQuery,
    adminId: number,
  ): Promise<SenderAccount> {
    const { email, refreshToken, ...access } = await this.frame.microsoft.oauth.redeem(pending, query, adminId);
    // The address is the one given to `begin`, and the owner may have picked another account at
    // Microsoft; this trial shows whether token and address go together.
    await this.verify(email, access.accessToken);
    // The last pair of parentheses runs the wrapped function, so all writes of `store` share one
    // transaction.
    const id = this.frame.db.transaction(() => this.store(email, refreshToken, adminId))();
    this.frame.microsoft.keep(id, access);
    return this.senders.serializeAccount(this.senders.getAccountRow(id));
  }

  private async verify(email: string, accessToken: string): Promise<void> {
    const transport = await microsoftTransport(this.frame, email, { accessToken });
    try {
      await transport.verify();
    } catch {
      // Whatever the cause, the caller gets this one refusal; `finally` closes the connection
      // either way.
      throw refusal('Microsoft could not verify SMTP access for this mailbox');
    } finally {
      transport.close();
    }
  }

  private store(email: string, refreshToken: string, adminId: number): number {
    const { stored } = this.senders;
    const known = stored.findByEmail(email);
    // A known address that has a Microsoft credential is a reconnection and keeps its id. One
    // without is refused before anything is written.
    if (known && !stored.microsoftCredential(known.id)) {
      throw refusal('This address already exists as a password-based sender');
    }
    const id = known?.id ?? stored.create(outlookSender(email), adminId);
    stored.keepMicrosoftCredential(id, this.frame.vault.encrypt(refreshToken)!);
    stored.update(id, { is_enabled: 1 });
    stored.stampTest(id, null);
    return id;
  }
}

/**
 * Used for new senders only, so reconnecting doesn't put the address back in place of a changed
 * display name.
 */
const outlookSender = (email: string) => ({
  name: email,
  email,
  display_name: email,
  smtp_host: MICROSOFT_SMTP.host,
  smtp_port: MICROSOFT_SMTP.port,
  smtp_user: email,
  smtp_password_encrypted: '',
});
