import type {
  InboxItem,
  InboxThread,
  MailOverview,
  MailSyncResult,
  ThreadMessage,
} from '../../../shared/mail/inbox.ts';
import type { SenderAccount, SenderTestResult } from '../../../shared/mail/senders.ts';
import type { Connection } from '../../database/connection.ts';
import type { DatabaseService } from '../../database/DatabaseService.ts';
import { Inbox } from './inbox/Inbox.ts';
import { InboxSync } from './inbox/InboxSync.ts';
import { Replies } from './inbox/Replies.ts';
import { type MailFrame, type MailOptions, mailFrame } from './MailFrame.ts';
import { SenderAccounts } from './senders/SenderAccounts.ts';
import { testAccount } from './senders/testAccount.ts';

type Entry = Record<string, unknown>;

/**
 * The mail desk of the administrators: its public face. Each concern is a module of its own; what they share is the
 * frame. It is built when it is first needed.
 */
export class MailService {
  private readonly frame: MailFrame;
  private readonly senders: SenderAccounts;
  private readonly inbox: Inbox;
  private readonly sync: InboxSync;
  private readonly replies: Replies;

  constructor(database: DatabaseService | Connection, options: MailOptions = {}) {
    this.frame = mailFrame('getDb' in database ? database.getDb() : database, options);
    this.senders = new SenderAccounts(this.frame);
    this.inbox = new Inbox(this.frame.db);
    this.sync = new InboxSync(this.frame, this.senders);
    this.replies = new Replies(this.frame, this.senders, this.inbox);
  }

  listAccounts(): SenderAccount[] {
    return this.senders.list();
  }

  createAccount(entry: Entry, createdBy?: number): SenderAccount {
    return this.senders.create(entry, createdBy);
  }

  updateAccount(accountId: unknown, entry: Entry): SenderAccount {
    return this.senders.update(accountId, entry);
  }

  disableAccount(accountId: unknown): SenderAccount {
    return this.senders.disable(accountId);
  }

  testAccount(accountId: unknown): Promise<SenderTestResult> {
    return testAccount(this.frame, this.senders, accountId);
  }

  getOverview(): MailOverview {
    return this.inbox.getOverview();
  }

  /** In slices, newest first. */
  getInbox(): Iterable<InboxItem[]> {
    return this.inbox.getInbox();
  }

  getThread(sourceType: string, id: number): InboxThread {
    return this.inbox.getThread(sourceType, id);
  }

  markInboxItem(sourceType: string, id: number, isRead?: boolean): void {
    this.inbox.markInboxItem(sourceType, id, isRead);
  }

  replyToInboxItem(sourceType: string, id: number, reply: Entry, adminId?: number): Promise<ThreadMessage> {
    return this.replies.replyToInboxItem(sourceType, id, reply, adminId);
  }

  /** One sender's mailbox, or all of them. */
  syncInbox(accountId?: unknown): Promise<MailSyncResult> {
    return this.sync.syncInbox(accountId);
  }
}
