import type { Connection } from '../../../database/connection.ts';
import { SuppressionRepository, type UnsubscribeRecipient } from '../../../repositories/mail/SuppressionRepository.ts';
import { refusal } from '../../../utils/errors.ts';

/** The way out of the broadcasts. The link in a reader's mail is all that it asks for. */
export class Unsubscribing {
  private readonly stored: SuppressionRepository;

  constructor(db: Connection) {
    this.stored = new SuppressionRepository(db);
  }

  getUnsubscribe(token: string): UnsubscribeRecipient {
    const recipient = this.stored.findByToken(token);
    if (!recipient) throw refusal('Unsubscribe link is invalid or has expired', 404);
    return recipient;
  }

  /** Every later broadcast leaves this reader out. */
  unsubscribe(token: string): { email: string; campaignName: string } {
    const { email, campaignName } = this.getUnsubscribe(token);
    this.stored.add(email);
    return { email, campaignName };
  }
}
