/*
 * Turns the bare counts of a broadcast summary into a waiting count and one readable line about
 * the readers it hasn't reached. The raw reasons are taken out of the result and survive only
 * inside that line.
 */
import type { MailCampaign } from '../../../../shared/mail/broadcasts.ts';
import type { CampaignSummary } from '../../../repositories/mail/CampaignRepository.ts';

type Shown<Summary> = Omit<Summary, 'failedFor' | 'failedForIt' | 'waitsFor'> &
  Pick<MailCampaign, 'waitingCount' | 'unreached'>;

/** Says of a broadcast who hasn't got it, and why: here, and nowhere else. */
export function withUnreached<Summary extends CampaignSummary>(summary: Summary): Shown<Summary> {
  const { failedFor, failedForIt, waitsFor, ...campaign } = summary;
  const { totalCount, sentCount, failedCount, suppressedCount } = summary;
  // Whoever is in none of the other counts still waits: 10 in total, 6 sent, 2 failed and 1
  // suppressed leave 1.
  const waitingCount = totalCount - sentCount - failedCount - suppressedCount;
  const unreached = [
    sentence(failedCount, failedForIt === failedCount ? 'failed' : `failed, ${failedForIt} of them`, failedFor),
    sentence(waitingCount, waitingCount === 1 ? 'still waits' : 'still wait', waitsFor),
    sentence(suppressedCount, 'had unsubscribed'),
  ];
  return { ...campaign, waitingCount, unreached: unreached.filter(Boolean).join(' ') || null };
}

/**
 * A count of 0 gives an empty string, which the caller filters out. The reason loses its own full
 * stop before one is added: "2 failed, 1 of them: Mailbox full."
 */
const sentence = (count: number, what: string, reason: string | null = null): string =>
  count > 0 ? `${count} ${what}${reason ? `: ${reason.replace(/\.$/, '')}` : ''}.` : '';
