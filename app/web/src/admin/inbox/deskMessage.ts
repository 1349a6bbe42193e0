/*
 * Brings the server's differently named records into one shape for the inbox. Each field is looked
 * up under several names, and the first that serves wins. Messages and the events of their threads
 * go through the same helpers, so text, HTML and flags are read alike in both.
 */
import { stripHtml } from '../../../../shared/htmlText.ts';
import { firstOf, firstPresent, type Loose, textOf } from '../desk/reading.ts';

/** An entry of the inbox: a message of the contact page, or an e-mail. */
export interface DeskMessage {
  id: number;
  sourceType: string;
  senderName: string;
  senderEmail: string;
  /** Whom an answer goes to. */
  replyEmail: string;
  /** The sender whose mailbox it came to. */
  accountId?: number | undefined;
  subject: string;
  body: string;
  /**
   * As the server wrote it, or empty when it gave none.
   */
  createdAt: string;
  /**
   * 1, "1" and true count as read; 0, "0", false and a missing value don't.
   */
  isRead: boolean;
  isReplied: boolean;
  /** What else was written in the conversation, or all of it. */
  replies: ThreadEvent[];
  /**
   * True when the answer had a `thread` and no list of `replies`: then `replies` holds that whole
   * thread.
   */
  threadIsComplete: boolean;
}

export interface ThreadEvent {
  isOutbound: boolean;
  sender: string;
  body: string;
  createdAt: string;
  /** Why nobody got it. */
  failure?: string;
  /** The message that the thread was opened with. */
  isChosen?: boolean;
}

/** Contact messages and e-mails are counted each by themselves. */
export const messageKey = ({ sourceType, id }: Pick<DeskMessage, 'sourceType' | 'id'>) => `${sourceType}:${id}`;

export const isContact = ({ sourceType }: Pick<DeskMessage, 'sourceType'>) => sourceType === 'contact';

/**
 * Flags are read with `firstPresent`, texts with `textOf`. For `isRead: 0` beside `read: 1` the
 * zero must count; `firstOf` would pass over it and take the 1.
 */
export function normalizeMessage(entry: Loose): DeskMessage {
  // In lower case because `isContact` compares exactly: "Contact" becomes "contact". A record that
  // names no source counts as a contact message.
  const sourceType = (textOf(entry, 'sourceType', 'source_type', 'source', 'type') || 'contact').toLowerCase();
  // Read first, since it also stands in for a missing reply address and a missing sender name.
  const senderEmail = textOf(entry, 'senderEmail', 'sender_email', 'fromEmail', 'from_email', 'email', 'from');
  const names = ['senderName', 'sender_name', 'fromName', 'from_name', 'name'];
  const { replies, thread } = entry;
  return {
    id: entry.id as number,
    sourceType,
    senderEmail,
    replyEmail: textOf(entry, 'replyEmail') || senderEmail,
    accountId: firstOf(entry, 'accountId', 'account_id') as number | undefined,
    senderName: textOf(entry, ...names) || senderEmail || 'Unknown sender',
    subject: textOf(entry, 'subject', 'title') || (isContact({ sourceType }) ? 'Website contact' : '(No subject)'),
    body: bodyOf(entry, 'text', 'text_body', 'message', 'body', 'snippet', 'preview'),
    createdAt: textOf(entry, 'createdAt', 'created_at', 'receivedAt', 'received_at', 'sentAt', 'sent_at', 'date'),
    isRead: isTrue(firstPresent(entry, 'isRead', 'is_read', 'read')),
    isReplied: isTrue(firstPresent(entry, 'isReplied', 'is_replied', 'replied')) || entry.status === 'replied',
    replies: [replies, thread].find(Array.isArray)?.map(threadEvent) ?? [],
    threadIsComplete: Array.isArray(thread) && !Array.isArray(replies),
  };
}

function threadEvent(entry: Loose): ThreadEvent {
  // Words come before the flag: `outbound` is asked only when neither name holds anything, and
  // only a real true counts there, not 1.
  const direction = firstOf(entry, 'direction', 'type') ?? (entry.outbound === true ? 'outbound' : 'inbound');
  const names = ['senderName', 'sender_name', 'fromName', 'from_name', 'fromEmail', 'from_email', 'from', 'email'];
  return {
    isOutbound: ['outbound', 'reply', 'sent'].includes(String(direction)),
    sender: textOf(entry, ...names) || 'Torva',
    body: bodyOf(entry, 'text', 'text_body', 'message', 'body'),
    createdAt: textOf(entry, 'createdAt', 'created_at', 'sentAt', 'sent_at', 'receivedAt', 'received_at', 'date'),
    ...(entry.status === 'failed' && { failure: textOf(entry, 'error') || 'Unknown error' }),
  };
}

/**
 * HTML is used only when none of the text names holds anything, and then without its tags.
 */
const bodyOf = (entry: Loose, ...texts: string[]) =>
  textOf(entry, ...texts) || stripHtml(textOf(entry, 'html', 'html_body'));

/** Databases say 1 for true. */
const isTrue = (value: unknown) => Boolean(Number(value));
