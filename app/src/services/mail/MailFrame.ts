import type { ImapFlow, ImapFlowOptions } from 'imapflow';
import type { SendMailOptions, SentMessageInfo, TransportConfig } from 'nodemailer';
import type { Connection } from '../../database/connection.ts';
import { resolveCredentialSecrets } from './credentialSecrets.ts';
import { MailVault } from './MailVault.ts';

/** Sends mails of one sender; whoever got it closes it. */
export interface MailTransport {
  sendMail(mail: SendMailOptions): Promise<SentMessageInfo>;
  verify(): Promise<unknown>;
  close(): void;
}

/** What tests put in the place of the real thing, and of the environment's settings. */
export interface MailOptions {
  transportFactory?: (settings: TransportConfig) => MailTransport;
  imapFactory?: (settings: ImapFlowOptions) => ImapFlow;
  /** `json` pretends to send. */
  transportMode?: string;
  credentialSecret?: string;
}

/** What all concerns of the mail desk share. */
export interface MailFrame {
  db: Connection;
  vault: MailVault;
  /** Mails are written, but nothing is sent. */
  isSimulated: boolean;
  openTransport(settings: TransportConfig): Promise<MailTransport>;
  openImapClient(settings: ImapFlowOptions): Promise<ImapFlow>;
}

/** The mail packages take a second to load: who needs none of them doesn't wait. */
export function mailFrame(db: Connection, options: MailOptions): MailFrame {
  const mode = options.transportMode ?? process.env.MAIL_TRANSPORT_MODE;
  return {
    db,
    vault: new MailVault(resolveCredentialSecrets(options.credentialSecret)),
    isSimulated: mode === 'json',
    openTransport: async (settings) => {
      const create = options.transportFactory ?? (await import('nodemailer')).createTransport;
      return create(settings);
    },
    openImapClient: async (settings) => {
      if (options.imapFactory) return options.imapFactory(settings);
      const { ImapFlow } = await import('imapflow');
      return new ImapFlow(settings);
    },
  };
}
