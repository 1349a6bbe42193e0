import { createHash } from 'node:crypto';
import type { ImapFlow } from 'imapflow';
import type { MailSyncResult } from '../../../../shared/mail/inbox.ts';
import { ParserProcess } from '../../../parser/ParserProcess.ts';
import { MessageRepository } from '../../../repositories/mail/MessageRepository.ts';
import type { SenderRow } from '../../../repositories/mail/SenderRepository.ts';
import { codeOf } from '../../../utils/errors.ts';
import { SerialQueue } from '../../../utils/turns/SerialQueue.ts';
import { cleanProviderError } from '../entries.ts';
import type { MailFrame } from '../MailFrame.ts';
import { complaintOf } from '../senders/complaintOf.ts';
import { inMailbox } from '../senders/mailbox.ts';
import type { SenderAccounts } from '../senders/SenderAccounts.ts';
import { type FetchedMail, fetchMail } from './fetchMail.ts';
import { MailboxPlace } from './MailboxPlace.ts';
import type { MailTasks } from './mail-process.ts';
import type { ReadMail } from './readMail.ts';

/** Whoever goes on asking a server that has had enough is locked out. */
const MOST_REFUSALS = 5;
const LONGEST_READ_MS = 10_000;

const parser = new ParserProcess<MailTasks>(new URL('./mail-process.ts', import.meta.url), LONGEST_READ_MS);

/** Fetches new mail from the mailboxes of the senders. Nothing is changed there. */
export class InboxSync {
  private readonly messages: MessageRepository;
  private readonly mailboxes = new SerialQueue<number>();

  constructor(
    private readonly frame: MailFrame,
    private readonly senders: SenderAccounts,
  ) {
    this.messages = new MessageRepository(frame.db);
  }

  /** One mailbox, or all; one that fails doesn't keep the others from being read. */
  async syncInbox(accountId?: unknown): Promise<MailSyncResult> {
    const chosen = accountId
      ? [this.senders.getAccountRow(accountId, { enabledOnly: true })]
      : this.senders.stored.withMailbox();
    const results: MailSyncResult['results'] = [];
    for (const sender of chosen) results.push(await this.resultOf(sender));
    return { results, synced: results.reduce((sum, result) => sum + (result.ok ? result.synced : 0), 0) };
  }

  private async resultOf(sender: SenderRow): Promise<MailSyncResult['results'][number]> {
    const accountId = sender.id;
    try {
      const synced = await this.mailboxes.run(accountId, () => this.syncAccountInbox(accountId));
      return { accountId, ok: true, synced };
    } catch (failure) {
      const error = complaintOf(this.frame, sender, failure);
      this.senders.stored.stampSync(accountId, error);
      return { accountId, ok: false, error };
    }
  }

  /** Gives the number of new messages. */
  private syncAccountInbox(accountId: number): Promise<number> {
    const sender = this.senders.getAccountRow(accountId);
    return inMailbox(this.frame, sender, async (client, mailbox) => {
      const place = await MailboxPlace.in(this.frame, sender, mailbox);
      const synced = await this.takeAll(client, sender, place);
      // That a mailbox is empty is worth telling only after a failure.
      if (mailbox.exists || sender.last_sync_error) this.senders.stored.stampSync(sender.id, null);
      return synced;
    });
  }

  /** One that the server refuses, or that takes too long to read, is asked for again at the next sync. */
  private async takeAll(client: ImapFlow, sender: SenderRow, place: MailboxPlace): Promise<number> {
    const waiting = await place.listWaiting(client);
    let synced = 0;
    let refusals = 0;
    for (const [at, uid] of waiting.entries()) {
      try {
        if (await this.take(client, sender, uid)) synced += 1;
        place.pass(uid);
        refusals = 0;
      } catch (error) {
        if (canStoreNothing(error)) throw error;
        console.warn(`[Mail] Message ${uid} of ${sender.email} is missing: ${complaintOf(this.frame, sender, error)}`);
        place.pass(uid, true);
        refusals += 1;
        if (client.usable && refusals < MOST_REFUSALS) continue;
        if (place.isNew(waiting[at + 1] ?? 0)) throw error;
        break;
      }
    }
    return synced;
  }

  /** Stores a message; true when it is new. One that nobody can read is left out. */
  private async take(client: ImapFlow, sender: SenderRow, uid: number): Promise<boolean> {
    const { source, ...fetched } = await fetchMail(client, uid);
    try {
      const mail = await parser.parse('readMail', source);
      if (!mail) throw new SyntaxError('It names no sender');
      return this.store(sender, uid, mail, fetched);
    } catch (error) {
      if (!(error instanceof SyntaxError)) throw error;
      console.warn(`[Mail] Message ${uid} of ${sender.email} was left out: ${cleanProviderError(error)}`);
      return false;
    }
  }

  private store(
    sender: SenderRow,
    uid: number,
    mail: ReadMail,
    { flags, internalDate }: Omit<FetchedMail, 'source'>,
  ): boolean {
    const { id, imap_mailbox: mailbox } = sender;
    const { references, ...message } = mail;
    if (message.message_id && this.messages.renumber(id, mailbox, message.message_id, uid)) return false;
    const messageId = message.message_id ?? `<imap-${id}-${uid}@torva.local>`;
    return this.messages.insertInbound({
      ...message,
      account_id: id,
      mailbox,
      imap_uid: uid,
      message_id: messageId,
      thread_key: this.resolveInboundThreadKey(id, messageId, message.in_reply_to, references),
      is_read: Number(flags?.has('\\Seen') ?? false),
      received_at: arrivalOf(message.received_at, internalDate),
    });
  }

  /** The thread of the message that this one answers, else a new one. */
  private resolveInboundThreadKey(
    accountId: number,
    messageId: string,
    inReplyTo: string | null,
    references: string[],
  ): string {
    for (const answered of [inReplyTo, ...references.toReversed()]) {
      const thread = answered && this.messages.threadOf(answered);
      if (thread) return thread;
    }
    return `email:${accountId}:${createHash('sha256').update(messageId).digest('hex').slice(0, 24)}`;
  }
}

/** When it was written, else when its server got it. What claims to come from the future would stay on top of the inbox. */
function arrivalOf(...times: (string | Date | null | undefined)[]): string {
  const now = Date.now();
  const known = times.map((time) => new Date(time ?? Number.NaN).getTime());
  return new Date(known.find((time) => time <= now) ?? now).toISOString();
}

/** A full disk is no fault of the message: the next sync begins with it again. */
const canStoreNothing = (error: unknown): boolean => /^SQLITE_(FULL|IOERR|BUSY|READONLY)/.test(codeOf(error) ?? '');
