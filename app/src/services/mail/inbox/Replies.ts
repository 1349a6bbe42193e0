/*
 * Sends an administrator's answer to a contact message or a mail and writes the outcome into the
 * same thread. The source is first turned into a `Destination`; from that, the sender and the
 * entry come both the mail to send and the columns to store, so the two agree on thread and
 * references. Bad input is refused before anything is sent or stored. After that the result of
 * sending decides: a failure is stored and thrown, a success is stored and its item marked.
 */
import { randomUUID } from 'node:crypto';
import type { SentMessageInfo } from 'nodemailer';
import { escapeHtml, stripHtml } from '../../../../shared/htmlText.ts';
import type { ThreadMessage } from '../../../../shared/mail/inbox.ts';
import type { Contact } from '../../../repositories/ContactRepository.ts';
import {
  LONGEST_HTML,
  LONGEST_TEXT,
  type MailMessage,
  MessageRepository,
  type OutboundMessage,
} from '../../../repositories/mail/MessageRepository.ts';
import type { SenderRow } from '../../../repositories/mail/SenderRepository.ts';
import { messageOf, refusal } from '../../../utils/errors.ts';
import { asText, parseJson } from '../../../utils/looseValues.ts';
import { assertEmail, type Entry, safeHeader } from '../entries.ts';
import type { MailFrame } from '../MailFrame.ts';
import { complaintOf } from '../senders/complaintOf.ts';
import type { SenderAccounts } from '../senders/SenderAccounts.ts';
import { transportForAccount } from '../senders/transportForAccount.ts';
import { addressesOf, copyOf, providerSummary, sentMessageId } from '../sentMail.ts';
import { contactThread, type Inbox, unknownSource } from './Inbox.ts';
import { replyEmailOf } from './shownMail.ts';

/** Whom a reply goes to, and what it answers. */
interface Destination {
  name: string;
  email: string;
  threadKey: string;
  /** Unless the administrator writes another one. */
  subject: string;
  /**
   * Set for the contact page only; `placeOf` stores null for a mail.
   */
  contactId?: number;
  /** The mail that it answers; a first answer to the contact page has none. */
  answered?: MailMessage | undefined;
  /** The sender to whose mailbox that came. */
  accountId?: number | null;
}

/** Answers to what lies in the inbox. Each is kept, also one that nobody got. */
export class Replies {
  private readonly messages: MessageRepository;

  constructor(
    private readonly frame: MailFrame,
    private readonly senders: SenderAccounts,
    private readonly inbox: Inbox,
  ) {
    this.messages = new MessageRepository(frame.db);
  }

  async replyToInboxItem(sourceType: string, id: number, entry: Entry, adminId?: number): Promise<ThreadMessage> {
    const destination = this.destinationOf(sourceType, id);
    // A sender named in the entry goes before the one whose mailbox got the mail. A contact
    // message brings no account, so `chosen` may get undefined.
    const sender = this.senders.chosen(entry.accountId || destination.accountId);
    const mail = mailTo(destination, sender, entry);
    const copy = { ...copyOf(mail), ...placeOf(destination), account_id: sender.id, created_by: adminId ?? null };
    // `keepFailed` never returns, so from here on `info` belongs to a mail that was taken.
    const info = await this.send(sender, mail).catch((failure) =>
      this.keepFailed(copy, complaintOf(this.frame, sender, failure)),
    );
    try {
      const stored = this.keepSent(copy, info);
      this.inbox.markInboxItem(sourceType, id);
      return stored;
    } catch (error) {
      // it is on its way, whatever became of our copy
      console.error(`[Mail] A reply was sent, but not stored: ${messageOf(error)}`);
      return unstored(mail, sentMessageId(info));
    }
  }

  /**
   * A contact message is answered by way of the latest mail in its thread, so a second answer goes
   * on from there instead of starting a new conversation.
   */
  private destinationOf(sourceType: string, id: number): Destination {
    if (sourceType === 'contact') return toVisitor(this.inbox.contact(id), this.inbox.latestMail(contactThread(id)));
    if (sourceType === 'email') return toWriter(this.inbox.mail(id));
    throw unknownSource();
  }

  /**
   * The transport lives for one mail and is closed also when sending throws.
   */
  private async send(sender: SenderRow, mail: Mail): Promise<SentMessageInfo> {
    const transport = await transportForAccount(this.frame, sender);
    try {
      return await transport.sendMail(mail);
    } finally {
      transport.close();
    }
  }

  private keepSent(copy: Copy, info: SentMessageInfo): ThreadMessage {
    const id = this.messages.insertOutbound({
      ...copy,
      message_id: sentMessageId(info),
      status: 'sent',
      provider_response_json: JSON.stringify(providerSummary(this.frame, info)),
    });
    return this.inbox.threadMessage(id);
  }

  /**
   * No server has named this mail, so it gets a random id of its own. Throwing here also keeps the
   * item from being marked.
   */
  private keepFailed(copy: Copy, error: string): never {
    const message_id = `<failed-${randomUUID()}@local>`;
    this.messages.insertOutbound({ ...copy, reply_to_email: null, message_id, status: 'failed', error });
    throw refusal(`Reply could not be sent: ${error}`);
  }
}

const toVisitor = ({ id, name, email }: Contact, answered: MailMessage | undefined): Destination => ({
  name,
  email: assertEmail(email, 'Recipient email'),
  threadKey: contactThread(id),
  subject: 'Re: Your message to Torva',
  contactId: id,
  answered,
});

function toWriter(mail: MailMessage): Destination {
  // "RE: it keys" stays as it is, "Hello" becomes "Re: Hello", and an empty subject "Re: Your
  // email".
  const { subject } = mail;
  return {
    name: mail.from_name ?? '',
    email: assertEmail(replyEmailOf(mail), 'Recipient email'),
    threadKey: mail.thread_key,
    subject: /^re:/i.test(subject) ? subject : `Re: ${subject || 'Your email'}`,
    answered: mail,
    accountId: mail.account_id,
  };
}

function mailTo({ name, email, subject, answered }: Destination, sender: SenderRow, entry: Entry) {
  return {
    ...addressesOf(sender),
    to: { name, address: email },
    subject: safeHeader(entry.subject || subject, 'Subject'),
    ...bodyIn(entry),
    ...(answered?.message_id && { inReplyTo: answered.message_id, references: referencesTo(answered) }),
  };
}

type Mail = ReturnType<typeof mailTo>;

/**
 * Exactly one id: "<a@x> <b@x>" fails because of the blank and the inner brackets.
 */
const ONE_MAIL = /^<[^<>\s]+>$/;

/**
 * Everything that led to a mail, and itself: by these, mail programs keep a conversation together. Some of them name
 * only the mail that they answer.
 */
function referencesTo({ references_json, in_reply_to, message_id }: MailMessage): string[] {
  // Stored JSON may be valid and still no list, hence the check after parsing.
  const named = parseJson(references_json, []);
  const before = Array.isArray(named) ? named.map(asText) : [];
  // With no references, an in_reply_to of <a@x> and an own id of <b@x>, the result is [<a@x>,
  // <b@x>].
  if (before.length === 0 && in_reply_to && ONE_MAIL.test(in_reply_to)) before.push(in_reply_to);
  // Both callers check `message_id` first, which is what the exclamation mark relies on.
  return [...before, message_id!];
}

/** Both forms of what the administrator wrote in one of them. What the thread couldn't keep whole isn't sent. */
function bodyIn(entry: Entry): { text: string; html: string } {
  const [html, written] = [asText(entry.html), asText(entry.text)];
  if (html.length > LONGEST_HTML || written.length > LONGEST_TEXT) throw refusal('Reply message is too long');
  // Plain text goes before text taken from the HTML. " " without HTML is refused, while HTML that
  // leaves no text still passes.
  const text = (written || stripHtml(html)).trim();
  if (!text && !html) throw refusal('Reply message is required');
  return {
    text,
    html: html || `<div dir="auto" style="font: 16px sans-serif">${escapeHtml(text).replaceAll('\n', '<br>')}</div>`,
  };
}

/**
 * These columns repeat what `mailTo` puts into the headers, so a later answer can build its
 * references from the stored row.
 */
const placeOf = ({ contactId, threadKey, answered }: Destination) => ({
  contact_id: contactId ?? null,
  thread_key: threadKey,
  in_reply_to: answered?.message_id ?? null,
  references_json: JSON.stringify(answered?.message_id ? referencesTo(answered) : []),
});

type Copy = Omit<OutboundMessage, 'message_id' | 'status'>;

/**
 * Its id is the mail's message id, not the number of a row, since storing may have failed.
 */
const unstored = ({ from, text, html }: Mail, id: string): ThreadMessage => ({
  id,
  direction: 'outbound',
  fromName: from.name,
  fromEmail: from.address,
  text,
  html,
  date: new Date().toISOString(),
  status: 'sent',
});
