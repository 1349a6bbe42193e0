import { stripHtml } from '../../../../shared/htmlText.ts';
import type { InboxMessage, MailAddress, ThreadMessage } from '../../../../shared/mail/inbox.ts';
import type { Contact } from '../../../repositories/ContactRepository.ts';
import type { ThreadRow } from '../../../repositories/mail/InboxRepository.ts';
import type { MailMessage } from '../../../repositories/mail/MessageRepository.ts';
import { parseJson } from '../../../utils/looseValues.ts';
import { normalizeEmail } from '../entries.ts';

/** Stored messages as the mail desk shows them. */

/** An empty one was looked for when the mail came: its HTML has none, however long it is. */
export const textOf = (mail: Pick<MailMessage, 'text_body' | 'html_body'>): string =>
  mail.text_body ?? stripHtml(mail.html_body);

const subjectOf = ({ subject }: Pick<MailMessage, 'subject'>): string => subject || '(No subject)';

type Answered = Pick<MailMessage, 'reply_to_email' | 'from_email'>;

export const replyEmailOf = (mail: Answered): string => mail.reply_to_email || mail.from_email || '';

export const contactHead = (contact: Contact): InboxMessage => ({
  sourceType: 'contact',
  id: contact.id,
  accountId: null,
  senderName: contact.name,
  senderEmail: contact.email,
  replyEmail: normalizeEmail(contact.email),
  subject: `Website message from ${contact.name}`,
  date: contact.created_at,
  isRead: Boolean(contact.is_read),
});

type Headed = Answered & Pick<MailMessage, 'id' | 'account_id' | 'from_name' | 'subject' | 'is_read'>;

export const mailHead = (mail: Headed, date: string): InboxMessage => ({
  sourceType: 'email',
  id: mail.id,
  accountId: mail.account_id,
  senderName: mail.from_name || mail.from_email || '',
  senderEmail: mail.from_email ?? '',
  replyEmail: replyEmailOf(mail),
  subject: subjectOf(mail),
  date,
  isRead: Boolean(mail.is_read),
});

/** What a visitor wrote on the contact page: the thread of the answers begins with it. */
export const contactMessage = (contact: Contact): ThreadMessage => ({
  id: `contact-${contact.id}`,
  direction: 'inbound',
  fromName: contact.name,
  fromEmail: contact.email,
  text: contact.message,
  html: null,
  date: contact.created_at,
  status: 'received',
});

/** What was sent from here carries the name that its sender has today. */
export function serializeThreadMessage(row: ThreadRow): ThreadMessage {
  const isOurs = row.direction === 'outbound';
  return {
    id: row.id,
    direction: row.direction,
    fromName: (isOurs && row.account_display_name) || row.from_name || '',
    fromEmail: (isOurs && row.account_email) || row.from_email || '',
    to: parseJson(row.to_json, []) as MailAddress[],
    subject: subjectOf(row),
    text: textOf(row),
    html: row.html_body || null,
    date: row.received_at || row.sent_at || row.created_at,
    status: row.status,
    error: row.error || null,
  };
}
