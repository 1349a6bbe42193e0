import { createHash } from 'node:crypto';
import { setImmediate } from 'node:timers/promises';
import type { FetchMessageObject, ImapFlow } from 'imapflow';
import type { MailSyncResult } from '../../../../shared/mail/inbox.ts';
import { ParserProcess } from '../../../parser/ParserProcess.ts';
import { MessageRepository } from '../../../repositories/mail/MessageRepository.ts';
import type { SenderRow } from '../../../repositories/mail/SenderRepository.ts';
import { codeOf } from '../../../utils/errors.ts';
import { SerialQueue } from '../../../utils/SerialQueue.ts';
import { cleanProviderError } from '../entries.ts';
import type { MailFrame } from '../MailFrame.ts';
import { complaintOf } from '../senders/complaintOf.ts';
import { inMailbox } from '../senders/mailbox.ts';
import type { SenderAccounts } from '../senders/SenderAccounts.ts';
import type { MailTasks } from './mail-process.ts';

const FIRST_LOOK = 100;
/** The text of a mail stands before what is attached. */
const MOST_BYTES = 2_000_000;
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
      const synced = await this.mailboxes.run(accountId, () => this.syncAccountInbox(sender));
      return { accountId, ok: true, synced };
    } catch (failure) {
      const error = complaintOf(this.frame, sender, failure);
      this.senders.stored.stampSync(accountId, error);
      return { accountId, ok: false, error };
    }
  }

  /** Gives the number of new messages. */
  private syncAccountInbox(sender: SenderRow): Promise<number> {
    return inMailbox(this.frame, sender, async (client, { exists, uidNext }) => {
      if (!exists) return 0;
      let synced = 0;
      for (const uid of await this.newMessages(client, sender, uidNext)) {
        if (await this.take(client, sender, uid)) synced += 1;
      }
      this.senders.stored.stampSync(sender.id, null);
      return synced;
    });
  }

  private async newMessages(client: ImapFlow, sender: SenderRow, uidNext: number | undefined): Promise<number[]> {
    let known = this.messages.highestUid(sender.id, sender.imap_mailbox);
    // the mailbox was rebuilt, or moved to another server, and counts from 1 again
    if (uidNext && uidNext <= known) {
      while (this.messages.forgetUids(sender.id, sender.imap_mailbox)) await setImmediate();
      known = 0;
    }
    const first = known > 0 ? known + 1 : Math.max(1, (uidNext || 1) - FIRST_LOOK);
    const found = (await client.search({ uid: `${first}:*` }, { uid: true })) || [];
    // an open range always has the last message in it
    const unknown = found.filter((uid) => uid > known).sort((one, other) => one - other);
    return known > 0 ? unknown : unknown.slice(-FIRST_LOOK);
  }

  /** Stores a message; true when it is new. One that can't be read or stored doesn't keep the next ones away. */
  private async take(client: ImapFlow, sender: SenderRow, uid: number): Promise<boolean> {
    try {
      const wanted = { flags: true, internalDate: true, source: { maxLength: MOST_BYTES } };
      const fetched = (await client.fetchOne(String(uid), wanted, { uid: true })) || undefined;
      return fetched?.source ? await this.store(sender, fetched, fetched.source) : false;
    } catch (error) {
      if (!client.usable || canStoreNothing(error)) throw error;
      console.warn(`[Mail] Message ${uid} of ${sender.email} was left out: ${cleanProviderError(error)}`);
      return false;
    }
  }

  private async store(sender: SenderRow, { uid, flags, internalDate }: FetchMessageObject, source: Buffer) {
    const mail = await parser.parse('readMail', source);
    if (!mail) throw new Error('It names no sender');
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
