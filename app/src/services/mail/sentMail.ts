import { randomUUID } from 'node:crypto';
import type { SentMessageInfo } from 'nodemailer';
import type { SenderRow } from '../../repositories/mail/SenderRepository.ts';
import type { MailFrame } from './MailFrame.ts';

const LONGEST_RESPONSE = 500;

interface Address {
  name: string;
  address: string;
}

interface Mail {
  from: Address;
  to: Address;
  replyTo: string;
  subject: string;
  text: string;
  html: string;
}

/** How readers see a sender. */
export const addressesOf = (sender: SenderRow): Pick<Mail, 'from' | 'replyTo'> => ({
  from: { name: sender.display_name || sender.name, address: sender.email },
  replyTo: sender.reply_to || sender.email,
});

/** What is kept of a mail. */
export const copyOf = ({ from, to, replyTo, subject, text, html }: Mail) => ({
  from_name: from.name,
  from_email: from.address,
  to_json: JSON.stringify([{ name: to.name, email: to.address }]),
  reply_to_email: replyTo,
  subject,
  text_body: text,
  html_body: html,
});

/** What is kept of a mail server's answer. */
interface ProviderSummary {
  messageId: string | null;
  accepted: string[];
  rejected: string[];
  response: string | null;
  simulated: boolean;
}

export const providerSummary = ({ isSimulated }: MailFrame, info: Partial<SentMessageInfo>): ProviderSummary => ({
  messageId: info.messageId || null,
  accepted: info.accepted ?? [],
  rejected: info.rejected ?? [],
  response: info.response?.slice(0, LONGEST_RESPONSE) ?? null,
  simulated: isSimulated,
});

/** By which answers find the mail; the transport names it, if it names any. */
export const sentMessageId = ({ messageId }: Partial<SentMessageInfo>): string =>
  messageId || `<torva-${randomUUID()}@local>`;
