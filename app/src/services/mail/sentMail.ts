import { randomUUID } from 'node:crypto';
import type { SentMessageInfo } from 'nodemailer';
import type { MailFrame } from './MailFrame.ts';

const LONGEST_RESPONSE = 500;

/** What is kept of a mail server's answer. */
export interface ProviderSummary {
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
