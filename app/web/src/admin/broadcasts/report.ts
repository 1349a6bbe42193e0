/*
 * Shows how the delivery of one broadcast went, in a dialog, and resumes it when it is paused. The
 * report is built from a single answer of the server, and its resume key carries the broadcast's
 * id. Resuming reads the id from that key, waits until the delivery ends or stops again, and then
 * loads the history and the overview anew.
 */
import { wordsOf } from '../../../../pages/shared/api.ts';
import type { CampaignRecipient } from '../../../../shared/mail/broadcasts.ts';
import { formatDate } from '../desk/dates.ts';
import { closeDialog, openDialog } from '../desk/dialogs.ts';
import { copyOf, note, part } from '../desk/page.ts';
import type { Loose } from '../desk/reading.ts';
import { API, request } from '../desk/request.ts';
import { showToast, working } from '../desk/toast.ts';
import { loadOverview } from '../inbox/overview.ts';
import { audienceName } from './audiences.ts';
import { deliver, stopWords } from './delivery.ts';
import { loadCampaigns } from './history.ts';
import { campaignIn, type DeskCampaign } from './records.ts';

const OUTCOMES: Record<CampaignRecipient['status'], string> = {
  queued: 'Waiting',
  sending: 'On its way',
  sent: 'Delivered',
  failed: 'Failed',
  suppressed: 'Unsubscribed',
};

/**
 * Read from the raw answer, because the normalized record has no recipients.
 */
const readersIn = (answer: Loose) => ((answer.campaign ?? answer) as { recipients?: CampaignRecipient[] }).recipients;

/** Opens the delivery report of a broadcast. */
export async function showCampaignDetail(id: string): Promise<void> {
  const report = part('report');
  // The note is also the mark of this request: opening another report replaces it, and an answer
  // that comes late finds it disconnected and is dropped.
  const loading = note('Loading report…');
  report.replaceChildren(loading);
  openDialog('reportDialog');
  const shown = await request<Loose>(`${API}/campaigns/${id}`).then(
    (answer) => reportOf(campaignIn(answer), readersIn(answer)),
    (error) => note(wordsOf(error)),
  );
  // Another one may have been opened meanwhile.
  if (loading.isConnected) report.replaceChildren(shown);
}

function reportOf(campaign: DeskCampaign, readers: CampaignRecipient[] = []) {
  const { id, name, status, subject, audience, sentCount, failedCount, waitingCount, unreached, createdAt } = campaign;
  // A dash means that the count is unknown; a known zero is shown as 0.
  const report = copyOf('campaignReport', {
    status,
    name,
    subject,
    unreached,
    audience: audienceName(audience),
    sent: String(sentCount ?? '—'),
    failed: String(failedCount ?? '—'),
    waiting: String(waitingCount ?? '—'),
    date: formatDate(createdAt),
    readers: `Recipients (${readers.length})`,
  });
  report.querySelector('.readers ul')!.append(...whoGotNothingFirst(readers).map(lineOf));
  report.querySelector<HTMLElement>('[data-resume-campaign]')!.dataset.resumeCampaign = String(id);
  report.querySelector<HTMLElement>('.acts')!.hidden = status !== 'paused';
  report.querySelector<HTMLElement>('.wrong')!.hidden = !unreached;
  return report;
}

/**
 * Delivered counts as 1 and all else as 0, and the sort is stable: sent, failed, sent, queued
 * becomes failed, queued, sent, sent. toSorted leaves the given list as it was.
 */
const whoGotNothingFirst = (readers: CampaignRecipient[]) =>
  readers.toSorted((one, other) => Number(one.status === 'sent') - Number(other.status === 'sent'));

/**
 * A failed reader with the error "mailbox full" reads "Failed: mailbox full"; without an error the
 * outcome stands alone, with no colon.
 */
const lineOf = ({ email, status, error }: CampaignRecipient) =>
  copyOf('campaignReader', { reader: email, outcome: [OUTCOMES[status], error].filter(Boolean).join(': ') });

const resumedWords = ({ sentCount = 0, unreached }: DeskCampaign) =>
  `Delivery resumed. ${sentCount} messages delivered in total. ${unreached}`.trim();

export async function resumeCampaign(key: HTMLElement): Promise<void> {
  if (!confirm('Resume delivery to the remaining queued recipients?')) return;
  const id = key.dataset.resumeCampaign!;
  const label = key.textContent;
  key.textContent = 'Resuming…';
  await working(key, async () => {
    // The broadcast is already in the history, so its id is enough to find it there. The dataset
    // holds text, hence the conversion.
    const isMeant = (campaign: DeskCampaign) => String(campaign.id) === id;
    const campaign = await deliver({ route: `campaigns/${id}/resume`, isMeant });
    // The delivery may have stopped once more; then the words for a paused broadcast come before
    // those for a resumed one.
    showToast(stopWords(campaign) ?? resumedWords(campaign));
    closeDialog('reportDialog');
    await Promise.all([loadCampaigns(), loadOverview()]);
  });
  key.textContent = label;
}
