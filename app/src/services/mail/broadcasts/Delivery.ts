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
import { type Trouble, troubleOf, watchHandOver } from './trouble.ts';

const MOST_IN_A_ROW = 2;
const UNKNOWN_STATE = 'Delivery state is unknown because the connection broke during this recipient';

/** One run through a campaign's queue: a mail after the other, over one connection. */
export class Delivery {
  private readonly messages: MessageRepository;
  /** Why somebody still waits. */
  private complaint: string | null = null;

  constructor(
    private readonly frame: MailFrame,
    private readonly stored: CampaignRepository,
    private readonly campaign: CampaignRow,
    private readonly sender: SenderRow,
    private readonly adminId: number | undefined,
  ) {
    this.messages = new MessageRepository(frame.db);
  }

  /** Whatever happens, the campaign says in the end who got it, who still waits, and why. */
  async run(): Promise<void> {
    this.stored.begin(this.campaign.id);
    try {
      const queued = this.stored.queued(this.campaign.id);
      if (queued.length > 0) await this.sendTo(queued);
    } catch (failure) {
      this.complaint = complaintOf(this.frame, this.sender, failure);
      throw failure;
    } finally {
      this.stored.finalizeCampaign(this.campaign.id, this.complaint);
    }
  }

  /** A server that can't be reached, or that has no use for two mails in a row, is left alone until a resume. */
  private async sendTo(queued: QueuedRecipient[]): Promise<void> {
    const transport = await transportForAccount(this.frame, this.sender);
    const isHandedOver = watchHandOver(transport);
    let inARow = 0;
    try {
      for (const recipient of queued) {
        if (!this.stored.claim(recipient.id)) continue;
        const trouble = await this.send(transport, recipient, isHandedOver);
        inARow = trouble && trouble !== 'reader' ? inARow + 1 : 0;
        if (trouble === 'server' || inARow === MOST_IN_A_ROW) break;
      }
    } finally {
      transport.close();
    }
  }

  private async send(
    transport: MailTransport,
    recipient: QueuedRecipient,
    isHandedOver: () => boolean,
  ): Promise<Trouble | undefined> {
    const mail = personalMail(this.campaign, this.sender, recipient, this.frame.publicBaseUrl);
    let info: SentMessageInfo;
    try {
      info = await transport.sendMail(mail);
    } catch (failure) {
      const trouble = troubleOf(failure as NodemailerError, isHandedOver());
      this.keepUnsent(recipient, trouble, complaintOf(this.frame, this.sender, failure));
      return trouble;
    }
    this.keepSent(recipient, mail, info);
  }

  /** Whoever may have it isn't written to again in this campaign, and neither is an address that the server doesn't know. */
  private keepUnsent({ id }: QueuedRecipient, trouble: Trouble, complaint: string): void {
    if (trouble === 'reader') this.stored.markFailed(id, complaint);
    else if (trouble === 'unknown') this.stored.markFailed(id, `${UNKNOWN_STATE}: ${complaint}`);
    else {
      this.stored.putBack(id, complaint);
      this.complaint = complaint;
    }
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
