import { type MailServerStandIn, startMailServer } from '../../../../tests/support/devices/mailServer.ts';
import type { SenderAccount, SenderEntry } from '../../../shared/mail/senders.ts';
import type { Connection } from '../../database/connection.ts';
import { openTestDatabase } from '../../database/testDatabase.ts';
import type { MailOptions } from './MailFrame.ts';
import { MailService } from './MailService.ts';

export interface TestDesk {
  mail: MailService;
  db: Connection;
  /** Where its senders have their mailbox. */
  server: MailServerStandIn;
  /** A sender with the provider's mailbox, unless something else is said. */
  addSender(entry?: SenderEntry): SenderAccount;
  close(): void;
}

/** A mail desk on a fresh database, with a mail provider on this computer. */
export async function openTestDesk(options: MailOptions = {}): Promise<TestDesk> {
  const { database, cleanUp } = openTestDatabase();
  const server = await startMailServer();
  const mail = new MailService(database, { credentialSecret: 'a secret of this test and no other', ...options });
  return {
    mail,
    db: database.getDb(),
    server,
    addSender: (entry) =>
      mail.createAccount({
        email: server.email,
        displayName: 'Harbour News',
        ...{ smtpHost: '127.0.0.1', smtpPort: server.smtpPort, smtpPassword: server.password },
        ...{ imapHost: '127.0.0.1', imapPort: server.imapPort, imapSecure: false, imapPassword: server.password },
        ...entry,
      }),
    close() {
      server.close();
      cleanUp();
    },
  };
}
