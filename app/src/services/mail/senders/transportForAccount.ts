/*
 * Chooses how one sender's mail leaves. A simulated frame gets a transport that only turns mail
 * into JSON, and this comes first, so no credential is looked up or decrypted for it. A sender
 * with a stored Microsoft credential goes through Microsoft with access tokens, and the others use
 * one pooled SMTP connection with the decrypted password.
 */
import { SenderRepository, type SenderRow } from '../../../repositories/mail/SenderRepository.ts';
import { refusal } from '../../../utils/errors.ts';
import type { MailFrame, MailTransport } from '../MailFrame.ts';
import { microsoftTransport } from '../microsoft/microsoftTransport.ts';
import { NOTHING_FROM_HERE, ONE_CONNECTION } from '../transportSettings.ts';

export async function transportForAccount(frame: MailFrame, sender: SenderRow): Promise<MailTransport> {
  if (frame.isSimulated) return frame.openTransport({ jsonTransport: true, ...NOTHING_FROM_HERE });
  if (new SenderRepository(frame.db).microsoftCredential(sender.id)) return outlookTransport(frame, sender);
  return frame.openTransport({
    ...ONE_CONNECTION,
    ...NOTHING_FROM_HERE,
    host: sender.smtp_host,
    port: sender.smtp_port,
    secure: Boolean(sender.smtp_secure),
    auth: { user: sender.smtp_user, pass: frame.vault.decrypt(sender.smtp_password_encrypted) },
  });
}

/** A long broadcast outlasts its access token, and its sender may be disabled meanwhile. */
async function outlookTransport(frame: MailFrame, { id, email }: SenderRow): Promise<MailTransport> {
  const tokenFor = async (renew: boolean) => {
    assertEnabled(frame, id);
    return frame.microsoft.microsoftToken(id, renew);
  };
  // Refuses a disabled sender before a transport exists. tokenFor repeats the check whenever a
  // token is asked for, so a sender disabled during a broadcast gets no further one.
  assertEnabled(frame, id);
  return microsoftTransport(frame, email, {
    provisionCallback: (_user, renew, done) =>
      tokenFor(renew).then(({ accessToken, expiresAt }) => done(null, accessToken, expiresAt), done),
  });
}

function assertEnabled({ db }: MailFrame, senderId: number): void {
  if (!new SenderRepository(db).find(senderId)?.is_enabled) throw refusal('Sender account not found', 404);
}
