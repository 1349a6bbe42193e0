/*
 * Merges contact messages and e-mail into one inbox and opens the thread behind an item. The list
 * is built from light arrival records, gathered into slices whose full rows are then fetched by
 * kind and put back in order. Threads join the two sources through a thread key, which for a
 * contact is derived from its id. Lists and threads are generators, so the database is read while
 * the caller iterates and the connection must stay usable until then.
 */
import type { InboxItem, InboxThread, MailOverview, ThreadMessage } from '../../../../shared/mail/inbox.ts';
import type { Connection } from '../../../database/connection.ts';
import type { Contact } from '../../../repositories/ContactRepository.ts';
import { InboxRepository } from '../../../repositories/mail/InboxRepository.ts';
import { type MailMessage, MessageRepository } from '../../../repositories/mail/MessageRepository.ts';
import { refusal } from '../../../utils/errors.ts';
import { type Arrived, arrivals } from './arrivals.ts';
import { contactHead, contactMessage, mailHead, serializeThreadMessage, textOf } from './shownMail.ts';

/**
 * A slice ends at 20 items or at SLICE_BYTES, whichever comes first.
 */
const SLICE = 20;
/** Anybody can send a mail that is longer by itself. */
const SLICE_BYTES = 200_000;

/**
 * Replies to a contact message are counted and found under this key, so a changed format would cut
 * stored replies off from their message.
 */
export const contactThread = (contactId: number): string => `contact:${contactId}`;

/** Messages of the website's contact page and e-mail in one list, each with its thread. */
export class Inbox {
  private readonly stored: InboxRepository;
  private readonly messages: MessageRepository;

  constructor(db: Connection) {
    this.stored = new InboxRepository(db);
    this.messages = new MessageRepository(db);
  }

  getOverview(): MailOverview {
    return this.stored.overview();
  }

  /** Everything, newest first, in slices that are read when they are asked for. */
  *getInbox(): Generator<InboxItem[]> {
    let slice: Arrived[] = [];
    let bytes = 0;
    for (const arrived of arrivals(this.stored)) {
      slice.push(arrived);
      bytes += arrived.bytes;
      // The size is checked after adding, so a slice may exceed the limit by its last message, and
      // one huge mail still gets through.
      if (slice.length < SLICE && bytes < SLICE_BYTES) continue;
      yield this.itemsOf(slice);
      slice = [];
      bytes = 0;
    }
    // Yields the rest, which may be empty: 45 small arrivals give slices of 20, 20 and 5, but 40
    // give 20, 20 and 0. Callers must accept an empty slice.
    yield this.itemsOf(slice);
  }

  private itemsOf(slice: Arrived[]): InboxItem[] {
    // Contacts and mails are fetched apart, and an id is looked up only among its own kind, since
    // the same number may occur in both.
    const contacts = this.contactItems(slice.flatMap(({ isContact, id }) => (isContact ? id : [])));
    const mails = this.mailItems(slice.flatMap(({ isContact, id }) => (isContact ? [] : id)));
    // Walking the slice again restores its order, whatever order the rows came in. An arrival
    // whose row is no longer found is left out.
    return slice.flatMap(({ isContact, id }) => (isContact ? contacts : mails).find((item) => item.id === id) ?? []);
  }

  private contactItems(ids: number[]): InboxItem[] {
    const sent = this.stored.sentIn(ids.map(contactThread));
    return this.stored.contacts(ids).map((contact) => {
      // A thread without an entry in the map has no replies, hence 0.
      const replyCount = sent.get(contactThread(contact.id)) ?? 0;
      return { ...contactHead(contact), preview: contact.message, replied: replyCount > 0, replyCount };
    });
  }

  private mailItems(ids: number[]): InboxItem[] {
    const mails = this.stored.mails(ids);
    // The mails have to be read first, because their thread keys stand in the rows. Mails of one
    // thread show the same reply count.
    const sent = this.stored.sentIn(mails.map(({ thread_key }) => thread_key));
    return mails.map((mail) => {
      const replyCount = sent.get(mail.thread_key) ?? 0;
      const head = { ...mailHead(mail, mail.date), accountName: mail.account_name };
      return { ...head, preview: textOf(mail), replied: replyCount > 0, replyCount };
    });
  }

  /** A message with everything that was written before and after it. */
  getThread(sourceType: string, id: number): InboxThread {
    // The message itself is looked up at once, so an unknown id is refused before the caller
    // starts iterating over the thread.
    if (sourceType === 'contact') return this.threadOfContact(this.contact(id));
    if (sourceType === 'email') return this.threadOfMail(this.mail(id));
    throw unknownSource();
  }

  private threadOfContact(contact: Contact): InboxThread {
    // The contact message isn't among the thread's stored mails, so it is handed over to come
    // before them.
    const thread = this.threadMessages(contactThread(contact.id), contactMessage(contact));
    return { ...contactHead(contact), body: contact.message, createdAt: contact.created_at, thread };
  }

  private threadOfMail(mail: MailMessage): InboxThread {
    const date = mail.received_at || mail.created_at;
    const thread = this.threadMessages(mail.thread_key);
    return { ...mailHead(mail, date), body: textOf(mail), html: mail.html_body || null, createdAt: date, thread };
  }

  /** Each is read when it is asked for. */
  private *threadMessages(threadKey: string, ...before: ThreadMessage[]): Generator<ThreadMessage> {
    yield* before;
    for (const id of this.stored.thread(threadKey)) yield this.threadMessage(id);
  }

  threadMessage(id: number): ThreadMessage {
    // The id must come from an existing mail, as those from stored.thread do; the assertion checks
    // nothing at run time.
    return serializeThreadMessage(this.stored.threadMessage(id)!);
  }

  /** What was last written in a thread, by whichever side. */
  latestMail(threadKey: string): MailMessage | undefined {
    // Unlike threadMessages, this reads the whole thread at once. findLast gives the latest only
    // as long as the ids come oldest first.
    const mails = this.stored.thread(threadKey).map((id) => this.stored.threadMessage(id)!);
    // Failed mails are skipped, so a thread that is empty or holds nothing else gives undefined.
    return mails.findLast(({ status }) => status !== 'failed');
  }

  markInboxItem(sourceType: string, id: number, isRead = true): void {
    if (sourceType === 'contact') {
      // A falsy result from the repository becomes a 404 here, and likewise for e-mail below.
      if (!this.stored.setContactRead(id, isRead)) throw noContact();
    } else if (sourceType === 'email') {
      if (!this.messages.setRead(id, isRead)) throw noMail();
    } else throw unknownSource();
  }

  contact(id: number): Contact {
    const [contact] = this.stored.contacts([id]);
    if (!contact) throw noContact();
    return contact;
  }

  mail(id: number): MailMessage {
    // Looks among inbound mail only, so the id of a mail we sent is answered as not found.
    const mail = this.messages.findInbound(id);
    if (!mail) throw noMail();
    return mail;
  }
}

/**
 * Functions, so that each throw gets an error of its own with its own stack.
 */
const noContact = () => refusal('Contact message not found', 404);
const noMail = () => refusal('Email message not found', 404);
export const unknownSource = () => refusal('Unknown inbox source');
