import type { NodemailerError, SentMessageInfo } from 'nodemailer';
import type {
  CampaignRepository,
  CampaignRow,
  QueuedRecipient,
} from '../../../repositories/mail/CampaignRepository.ts';
import { MessageRepository, type OutboundMessage } from '../../../repositories/mail/MessageRepository.ts';
import type { SenderRow } from '../../../repositories/mail/SenderRepository.ts';
import { messageOf } from '../../../utils/errors.ts';
import type { MailFrame, MailTransport } from '../MailFrame.ts';
import { complaintOf } from '../senders/complaintOf.ts';
import { transportForAccount } from '../senders/transportForAccount.ts';
import { copyOf, providerSummary, sentMessageId } from '../sentMail.ts';
import { type PersonalMail, personalMail } from './personalMail.ts';

/** One run through a campaign's queue: a mail after the other, over one connection. */
export class Delivery {
  private readonly messages: MessageRepository;

  constructor(
    private readonly frame: MailFrame,
    private readonly stored: CampaignRepository,
    private readonly campaign: CampaignRow,
    private readonly sender: SenderRow,
    private readonly adminId: number | undefined,
  ) {
    this.messages = new MessageRepository(frame.db);
  }

  /** Whatever happens, the campaign says in the end who got it and who still waits. */
  async run(): Promise<void> {
    this.stored.begin(this.campaign.id);
    try {
      const queued = this.stored.queued(this.campaign.id);
      if (queued.length > 0) await this.sendTo(queued);
    } finally {
      this.stored.finalizeCampaign(this.campaign.id);
    }
  }

  private async sendTo(queued: QueuedRecipient[]): Promise<void> {
    const transport = await transportForAccount(this.frame, this.sender);
    try {
      for (const recipient of queued) {
        if (this.stored.claim(recipient.id) && !(await this.send(transport, recipient))) break;
      }
    } finally {
      transport.close();
    }
  }

  /** False when the delivery can't go on. */
  private async send(transport: MailTransport, recipient: QueuedRecipient): Promise<boolean> {
    const mail = personalMail(this.campaign, this.sender, recipient, this.frame.publicBaseUrl);
    let info: SentMessageInfo;
    try {
      info = await transport.sendMail(mail);
    } catch (failure) {
      return this.keepUnsent(recipient, failure);
    }
    this.keepSent(recipient, mail, info);
    return true;
  }

  /** Who is left when the mail server goes in the middle waits for a resume; whom it refuses isn't tried again. */
  private keepUnsent(recipient: QueuedRecipient, failure: unknown): boolean {
    const complaint = complaintOf(this.frame, this.sender, failure);
    const hasGone = isSilent(failure) || (isUnreachable(failure) && this.stored.hasReachedAnybody(this.campaign.id));
    if (hasGone) this.stored.putBack(recipient.id, complaint);
    else this.stored.markFailed(recipient.id, complaint);
    return !hasGone;
  }

  private keepSent(recipient: QueuedRecipient, mail: PersonalMail, info: SentMessageInfo): void {
    const messageId = sentMessageId(info);
    const copy: OutboundMessage = {
      ...copyOf(mail),
      account_id: this.sender.id,
      campaign_id: this.campaign.id,
      campaign_recipient_id: recipient.id,
      message_id: messageId,
      thread_key: `campaign:${this.campaign.id}:${recipient.email}`,
      status: 'sent',
      provider_response_json: JSON.stringify(providerSummary(this.frame, info)),
      created_by: this.adminId ?? this.campaign.created_by,
    };
    try {
      this.frame.db.transaction(() => {
        this.stored.markSent(recipient.id, messageId);
        this.messages.insertOutbound(copy);
      })();
    } catch (error) {
      // it is on its way, whatever became of our copy
      console.error(`[Mail] A broadcast's mail was sent, but not stored: ${messageOf(error)}`);
      this.stored.markSent(recipient.id, messageId);
    }
  }
}

/** There was no connection, so nothing has been sent over it. */
const isUnreachable = (failure: unknown): boolean =>
  ['connect', 'getaddrinfo'].includes((failure as NodeJS.ErrnoException).syscall ?? '');

/** The same, after half a minute or more: a thousand readers would take a night. */
const isSilent = (failure: unknown): boolean =>
  ['CONNECT_TIMEOUT', 'GREETING_TIMEOUT'].includes((failure as NodemailerError).timeoutType ?? '');
