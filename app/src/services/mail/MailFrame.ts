import type { PluginFunction, SendMailOptions, SentMessageInfo, TransportConfig } from 'nodemailer';
import { config } from '../../config/index.ts';
import type { Connection } from '../../database/connection.ts';
import { SenderRepository } from '../../repositories/mail/SenderRepository.ts';
import { resolveCredentialSecrets } from './credentialSecrets.ts';
import { MailVault } from './MailVault.ts';
import { MicrosoftMailOAuth } from './microsoft/MicrosoftMailOAuth.ts';
import { MicrosoftTokens } from './microsoft/MicrosoftTokens.ts';

/** Sends mails of one sender; whoever got it closes it. */
export interface MailTransport {
  use(step: 'stream', plugin: PluginFunction): unknown;
  sendMail(mail: SendMailOptions): Promise<SentMessageInfo>;
  verify(): Promise<unknown>;
  close(): void;
  on?(event: 'error', listener: () => void): unknown;
}

/** What tests put in the place of the real thing, and of the environment's settings. */
export interface MailOptions {
  transportFactory?: (settings: TransportConfig) => MailTransport;
  /** `json` pretends to send. */
  transportMode?: string;
  publicBaseUrl?: string;
  credentialSecret?: string;
  microsoft?: MicrosoftMailOAuth;
}

/** What all concerns of the mail desk share. */
export interface MailFrame {
  db: Connection;
  vault: MailVault;
  /** Mails are written, but nothing is sent. */
  isSimulated: boolean;
  /** Where links in mails lead. */
  publicBaseUrl: string;
  microsoft: MicrosoftTokens;
  openTransport(settings: TransportConfig): Promise<MailTransport>;
}

export function mailFrame(db: Connection, options: MailOptions): MailFrame {
  const mode = options.transportMode ?? process.env.MAIL_TRANSPORT_MODE;
  const oauth = options.microsoft ?? new MicrosoftMailOAuth();
  const vault = new MailVault(resolveCredentialSecrets(options.credentialSecret));
  return {
    db,
    vault,
    microsoft: new MicrosoftTokens(oauth, new SenderRepository(db), vault),
    isSimulated: mode === 'json',
    publicBaseUrl: (options.publicBaseUrl ?? config.publicAddress).replace(/\/$/, ''),
    openTransport: async (settings) => {
      // The mail packages take a second to load: who needs none of them doesn't wait.
      const create = options.transportFactory ?? (await import('nodemailer')).createTransport;
      const transport: MailTransport = create(settings);
      // Nobody may miss them, or the process ends; who sends is told as well.
      transport.on?.('error', () => {});
      return transport;
    },
  };
}
