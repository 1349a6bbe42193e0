/*
 * Checks an entry, stores it as a campaign with its recipients, and has the queue delivered.
 * `send` and `resume` both end in `deliverCampaign`, which keeps one promise for each running
 * campaign, and `deliver` leaves the mails themselves to `Delivery`. What happened to each reader
 * is kept in the database, so results are read again after a run rather than handed back by it.
 */
import { setImmediate } from 'node:timers/promises';
import { stripHtml } from '../../../../shared/htmlText.ts';
import type { FullCampaign, MailAudience, MailCampaign } from '../../../../shared/mail/broadcasts.ts';
import { AudienceRepository } from '../../../repositories/mail/AudienceRepository.ts';
import { CampaignRepository } from '../../../repositories/mail/CampaignRepository.ts';
import { refusal } from '../../../utils/errors.ts';
import { asText, numericReading } from '../../../utils/looseValues.ts';
import { type Entry, firstName, safeHeader } from '../entries.ts';
import type { MailFrame } from '../MailFrame.ts';
import type { SenderAccounts } from '../senders/SenderAccounts.ts';
import { listAudiences, resolveRecipients } from './audiences.ts';
import { Delivery } from './Delivery.ts';
import { withUnreached } from './unreached.ts';
import { writtenBody } from './writtenBody.ts';

const UNKNOWN_STATE = 'Delivery state is unknown because Torva restarted during this recipient';
const RESTART = 'Torva restarted';
/**
 * With `sending` in the list, a press during a run isn't refused for that status and can join the
 * run.
 */
const RESUMABLE: MailCampaign['status'][] = ['paused', 'sending', 'failed'];

/** Mails to many readers, each with a state of his own: whoever is still queued can be reached later. */
export class Campaigns {
  private readonly stored: CampaignRepository;
  private readonly audiences: AudienceRepository;
  /**
   * Runs under way, by campaign id. They live in memory, so joining works within one instance, and
   * a restart begins with an empty map.
   */
  private readonly deliveries = new Map<number, Promise<FullCampaign>>();

  constructor(
    private readonly frame: MailFrame,
    private readonly senders: SenderAccounts,
  ) {
    this.stored = new CampaignRepository(frame.db);
    this.audiences = new AudienceRepository(frame.db);
  }

  /** What was on its way when the server ended. */
  recoverInterruptedCampaigns(): void {
    const count = this.stored.recoverInterruptedCampaigns(UNKNOWN_STATE, RESTART);
    if (count > 0) console.warn(`[Mail] Recovered ${count} interrupted campaign${count === 1 ? '' : 's'}.`);
  }

  getAudiences(): MailAudience[] {
    return listAudiences(this.audiences);
  }

  list(): MailCampaign[] {
    // `get` goes through `withUnreached` as well, so the list and the single campaign give the
    // same reasons.
    return this.stored.list().map(withUnreached);
  }

  get(campaignId: unknown): FullCampaign {
    const campaign = this.stored.find(numericReading(campaignId));
    if (!campaign) throw notFound();
    return { ...withUnreached(campaign), recipients: this.stored.recipients(campaign.id) };
  }

  /**
   * Every check comes before `create`, so a refused entry leaves no campaign behind.
   */
  async send(entry: Entry, adminId: number | undefined): Promise<FullCampaign> {
    const sender = this.senders.chosen(entry.accountId);
    const subject = safeHeader(entry.subject, 'Subject');
    const body = writtenBody(entry);
    if (!body.html) throw refusal('Campaign HTML is required');
    // An entry that names no audience is a manual one, and its own `recipients` are read.
    const audience = asText(entry.audience) || 'manual';
    const recipients = await resolveRecipients(this.audiences, audience, entry.recipients);
    if (recipients.length === 0) throw refusal('The selected audience has no valid recipients');
    const id = this.stored.create(
      {
        accountId: sender.id,
        templateId: numericReading(entry.templateId),
        createdBy: adminId ?? null,
        name: firstName(entry.name, subject),
        subject,
        ...body,
        audience,
      },
      recipients,
    );
    await setImmediate(); // to write down a thousand readers is enough for one turn
    return this.deliverCampaign(id, adminId);
  }

  /** Reaches everybody who is still queued; whom a mail server refused isn't tried again. */
  async resume(campaignId: unknown, adminId: number | undefined): Promise<FullCampaign> {
    const campaign = this.get(campaignId);
    // During a run the last reader may be claimed already, with nobody left in the queue. Whoever
    // asks then still joins, and gets the final state instead of a halfway one.
    const isRunning = this.deliveries.has(campaign.id);
    // Comes before the check of the status: a campaign that failed for all its readers is returned
    // as it is, not refused.
    if (!isRunning && !campaign.recipients.some(({ status }) => status === 'queued')) return campaign;
    if (!RESUMABLE.includes(campaign.status)) throw refusal('This campaign has no paused delivery to resume');
    return this.deliverCampaign(campaign.id, adminId);
  }

  /** A broadcast goes out once at a time: whoever presses again joins in. */
  private deliverCampaign(id: number, adminId: number | undefined): Promise<FullCampaign> {
    const running = this.deliveries.get(id);
    if (running) return running;
    // The entry goes after a failure too, or a later resume would get the old rejection again.
    // There is no `await` between the lookup and `set`, so two calls can't both start a run, and
    // `finally` can't fire before `set`.
    const delivery = this.deliver(id, adminId).finally(() => this.deliveries.delete(id));
    this.deliveries.set(id, delivery);
    return delivery;
  }

  private async deliver(id: number, adminId: number | undefined): Promise<FullCampaign> {
    const campaign = this.stored.toDeliver(id);
    if (!campaign) throw notFound();
    // Looked up anew for each run, since a sender may have been disabled after the campaign was
    // written. If this throws, `run` hasn't touched the campaign yet.
    const sender = this.senders.getAccountRow(campaign.account_id, { enabledOnly: true });
    // Serves this run alone: the derived text isn't written back to the campaign.
    const text_body = campaign.text_body || stripHtml(campaign.html_body);
    await new Delivery(this.frame, this.stored, { ...campaign, text_body }, sender, adminId).run();
    return this.get(id);
  }
}

const notFound = () => refusal('Mail campaign not found', 404);
