import type { SenderAccount, SenderTestResult } from '../../../shared/mail/senders.ts';
import type { Connection } from '../../database/connection.ts';
import type { DatabaseService } from '../../database/DatabaseService.ts';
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

  constructor(database: DatabaseService | Connection, options: MailOptions = {}) {
    this.frame = mailFrame('getDb' in database ? database.getDb() : database, options);
    this.senders = new SenderAccounts(this.frame);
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
}
