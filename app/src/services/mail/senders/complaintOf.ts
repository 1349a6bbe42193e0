import type { SenderRow } from '../../../repositories/mail/SenderRepository.ts';
import { cleanProviderError } from '../entries.ts';
import type { MailFrame } from '../MailFrame.ts';

/** What went wrong with a sender's mail server. Some repeat the line that they refuse, also one with the password. */
export function complaintOf(frame: MailFrame, sender: SenderRow, error: unknown): string {
  return cleanProviderError(error, secretsOf(frame, sender));
}

function secretsOf({ vault }: MailFrame, sender: SenderRow): string[] {
  const logins = [
    [sender.smtp_user, sender.smtp_password_encrypted],
    [sender.imap_user, sender.imap_password_encrypted],
  ];
  try {
    return logins.flatMap(([user, stored]) => asSent(user ?? '', vault.decrypt(stored)));
  } catch {
    // what nobody can read hasn't been sent either
    return [];
  }
}

/** The forms that a password has on its way. */
function asSent(user: string, password: string): string[] {
  if (!password) return [];
  const packed = [password, `\0${user}\0${password}`].map((text) => Buffer.from(text).toString('base64'));
  return [...packed, password];
}
