/*
 * Gives callers one object for senders, inbox, templates, campaigns and unsubscribing, and passes
 * each call on to the module that does the work. The constructor builds one frame and hands it, or
 * just its database connection, to these modules; those that act for a sender also share one
 * `SenderAccounts`. Building the service can already write to the database, as it seeds a template
 * and recovers campaigns. Refusals thrown by the modules pass through here unchanged.
 */
import type { FullCampaign, MailAudience, MailCampaign, MailTemplate } from '../../../shared/mail/broadcasts.ts';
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
import type { UnsubscribeRecipient } from '../../repositories/mail/SuppressionRepository.ts';
import { Campaigns } from './broadcasts/Campaigns.ts';
import { Templates } from './broadcasts/Templates.ts';
import { Unsubscribing } from './broadcasts/Unsubscribing.ts';
import type { Entry } from './entries.ts';
import { Inbox } from './inbox/Inbox.ts';
import { InboxSync } from './inbox/InboxSync.ts';
import { Replies } from './inbox/Replies.ts';
import { type MailFrame, type MailOptions, mailFrame } from './MailFrame.ts';
import type { CallbackQuery, MicrosoftMailOAuth, MicrosoftMailPending } from './microsoft/MicrosoftMailOAuth.ts';
import { MicrosoftSenders } from './microsoft/MicrosoftSenders.ts';
import { SenderAccounts } from './senders/SenderAccounts.ts';
import { testAccount } from './senders/testAccount.ts';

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
  private readonly templates: Templates;
  private readonly campaigns: Campaigns;
  private readonly unsubscribing: Unsubscribing;
  private readonly microsoftSenders: MicrosoftSenders;

  /**
   * Takes a `DatabaseService` or a bare connection, and tells them apart by `getDb`. The order
   * counts: the frame comes first, then the senders and the inbox, because later modules are given
   * them.
   */
  constructor(database: DatabaseService | Connection, options: MailOptions = {}) {
    this.frame = mailFrame('getDb' in database ? database.getDb() : database, options);
    this.senders = new SenderAccounts(this.frame);
    this.inbox = new Inbox(this.frame.db);
    this.sync = new InboxSync(this.frame, this.senders);
    this.replies = new Replies(this.frame, this.senders, this.inbox);
    this.templates = new Templates(this.frame.db);
    this.campaigns = new Campaigns(this.frame, this.senders);
    this.unsubscribing = new Unsubscribing(this.frame.db);
    this.microsoftSenders = new MicrosoftSenders(this.frame, this.senders);
    // Brings the template back whenever no stored one has its name, so deleting it lasts until the
    // next service is built.
    this.templates.seedDefaultTemplate();
    // Belongs here, before this instance can start a delivery: called later, it could take a
    // running campaign for an interrupted one.
    this.campaigns.recoverInterruptedCampaigns();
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
    // This is the imported function, not a call of the method to itself: a bare name doesn't reach
    // the methods of a class.
    return testAccount(this.frame, this.senders, accountId);
  }

  /** Whether Outlook.com senders can be connected, and where Microsoft sends the browser back to. */
  get microsoft(): MicrosoftMailOAuth {
    // The same object that the frame's tokens work with: the one from the options, or else the one
    // that `mailFrame` made.
    return this.frame.microsoft.oauth;
  }

  /**
   * The caller has to keep `pending` and hand it to `connectMicrosoft` later, since this class
   * doesn't store it.
   */
  beginMicrosoft(email: unknown, adminId: number): { url: string; pending: MicrosoftMailPending } {
    return this.microsoftSenders.begin(email, adminId);
  }

  connectMicrosoft(
    pending: MicrosoftMailPending | undefined,
    query: CallbackQuery,
    adminId: number,
  ): Promise<SenderAccount> {
    return this.microsoftSenders.connect(pending, query, adminId);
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

  /** The latest change first, one at a time. */
  listTemplates(): Iterable<MailTemplate[]> {
    // A generator: the database is read while the caller iterates, not at the time of this call.
    return this.templates.list();
  }

  getTemplate(templateId: unknown): MailTemplate {
    return this.templates.get(templateId);
  }

  createTemplate(entry: Entry, createdBy?: number): MailTemplate {
    return this.templates.create(entry, createdBy);
  }

  updateTemplate(templateId: unknown, entry: Entry): MailTemplate {
    return this.templates.update(templateId, entry);
  }

  /**
   * An id that matches no template is refused with a 404, so a second delete of the same one
   * throws.
   */
  deleteTemplate(templateId: unknown): void {
    this.templates.delete(templateId);
  }

  getAudiences(): MailAudience[] {
    return this.campaigns.getAudiences();
  }

  listCampaigns(): MailCampaign[] {
    return this.campaigns.list();
  }

  getCampaign(campaignId: unknown): FullCampaign {
    return this.campaigns.get(campaignId);
  }

  /** Answers after the last mail. */
  sendCampaign(entry: Entry, adminId?: number): Promise<FullCampaign> {
    // A run that breaks off with an error, such as a password that can't be decrypted, rejects
    // this promise. The campaign is stored by then, and whoever is still queued can be reached by
    // `resumeCampaign`.
    return this.campaigns.send(entry, adminId);
  }

  resumeCampaign(campaignId: unknown, adminId?: number): Promise<FullCampaign> {
    // Without a run under way and with nobody queued, this answers with the campaign as it is.
    return this.campaigns.resume(campaignId, adminId);
  }

  /**
   * Looks the token up and changes nothing, so a page can be shown with it before the reader
   * decides.
   */
  getUnsubscribe(token: string): UnsubscribeRecipient {
    return this.unsubscribing.getUnsubscribe(token);
  }

  /**
   * An unknown token is refused with a 404 before any address is written down.
   */
  unsubscribe(token: string): { email: string; campaignName: string } {
    return this.unsubscribing.unsubscribe(token);
  }
}
