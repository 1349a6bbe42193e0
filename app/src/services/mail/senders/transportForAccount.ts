import type { SenderRow } from '../../../repositories/mail/SenderRepository.ts';
import type { MailFrame, MailTransport } from '../MailFrame.ts';

/** What a mail names never makes the server read a file of its own or fetch an address. */
const NOTHING_FROM_HERE = { disableFileAccess: true, disableUrlAccess: true };
/** Providers block whoever signs in anew for each mail of a broadcast. */
const ONE_CONNECTION = { pool: true, maxConnections: 1 } as const;

export async function transportForAccount(frame: MailFrame, sender: SenderRow): Promise<MailTransport> {
  if (frame.isSimulated) return frame.openTransport({ jsonTransport: true, ...NOTHING_FROM_HERE });
  return frame.openTransport({
    ...ONE_CONNECTION,
    ...NOTHING_FROM_HERE,
    host: sender.smtp_host,
    port: sender.smtp_port,
    secure: Boolean(sender.smtp_secure),
    auth: { user: sender.smtp_user, pass: frame.vault.decrypt(sender.smtp_password_encrypted) },
  });
}
