/*
 * Takes a broadcast from the last check to its delivery. The first step validates the form and
 * fills the dialog with sender, audience, subject and size; submitting the dialog builds the
 * request from the form and the state as they are then. Before anything is sent the history is
 * loaded, because its highest id is what later tells the new broadcast from earlier ones.
 */
import type { CampaignEntry } from '../../../../shared/mail/broadcasts.ts';
import { closeDialog, openDialog } from '../desk/dialogs.ts';
import { part, setText } from '../desk/page.ts';
import { updateSignalChain } from '../desk/signalChain.ts';
import { state } from '../desk/state.ts';
import { setSystemStatus } from '../desk/status.ts';
import { showToast, working } from '../desk/toast.ts';
import { loadOverview } from '../inbox/overview.ts';
import { audienceDisplay, isManualAudience, parseRecipients } from './audiences.ts';
import { campaignForm, field } from './campaignForm.ts';
import { showLostBlock } from './canvas.ts';
import { deliver, stopWords } from './delivery.ts';
import { getCampaignHtml, textPartOf } from './emailHtml.ts';
import { loadCampaigns } from './history.ts';
import { markKept, written } from './kept.ts';
import type { DeskCampaign } from './records.ts';

export function bindReview(): void {
  part('reviewCampaign').addEventListener('click', reviewCampaign);
  part('reviewForm').addEventListener('submit', submitCampaign);
  // The close event comes however the dialog is closed, by Escape as well as after sending, so
  // reviewOpen is reset in this one place.
  part('reviewDialog').addEventListener('close', () => followReview(false));
}

function followReview(isOpen: boolean): void {
  state.reviewOpen = isOpen;
  updateSignalChain();
}

/** Shows once more who gets what from whom. */
function reviewCampaign(): void {
  // Has to come before the validity check: selecting the block draws the inspector, which sets the
  // error on the address field.
  showLostBlock();
  if (!campaignForm().reportValidity()) return;
  if (isManualAudience() && parseRecipients().length === 0) {
    showToast('Add at least one manual recipient.', 'error');
    return void field('recipients').focus();
  }
  setText('reviewSender', field<HTMLSelectElement>('accountId').selectedOptions[0]?.text ?? 'No sender selected');
  setText('reviewAudience', audienceDisplay());
  part('testFirst').hidden = isManualAudience();
  setText('reviewSubject', field('subject').value.trim());
  // A Blob counts bytes in UTF-8, not letters. 30,000 bytes show as 29 KB, and 300 bytes, which
  // round to 0, as 1 KB.
  const kilobytes = Math.round(new Blob([getCampaignHtml()]).size / 1024);
  setText('reviewMessage', `${Math.max(1, kilobytes)} KB HTML`);
  // Clears what was entered in an earlier review before the dialog opens.
  part<HTMLFormElement>('reviewForm').reset();
  openDialog('reviewDialog');
  followReview(true);
}

async function submitCampaign(event: SubmitEvent): Promise<void> {
  event.preventDefault();
  await working(event.submitter!, async () => {
    setSystemStatus('Delivering broadcast', 'busy');
    // Taken before the wait, in the same turn as the request body. Whatever is typed during the
    // delivery isn't in it and so still counts as unsaved.
    const sent = written();
    try {
      const campaign = await sendBroadcast(broadcastBody());
      markKept(sent);
      closeDialog('reviewDialog');
      showToast(deliveryWords(campaign));
      setSystemStatus('Mail system ready', 'ready');
    } catch (error) {
      setSystemStatus('Broadcast failed', 'error');
      throw error;
    }
  });
  await Promise.all([loadCampaigns(), loadOverview()]);
}

async function sendBroadcast(body: CampaignEntry): Promise<DeskCampaign> {
  // Without the history, an earlier broadcast with this subject would pass for this one.
  if (!(await loadCampaigns())) throw new Error('Nothing was sent: the delivery history doesn’t answer.');
  // With ids 3 and 7 in the history this is 7, so a match needs at least 8. The leading 0 serves
  // an empty history, where Math.max would give -Infinity. This relies on new broadcasts getting
  // higher ids.
  const newest = Math.max(0, ...state.campaigns.map(({ id }) => id));
  return deliver({
    route: 'campaigns/send',
    body,
    isMeant: ({ id, subject }) => id > newest && subject === body.subject,
  });
}

/**
 * The text part is made from the same HTML that is sent, so the two agree. An empty name falls
 * back to the subject.
 */
function broadcastBody(): CampaignEntry {
  const html = getCampaignHtml();
  const subject = field('subject').value.trim();
  return {
    accountId: field('accountId').value,
    name: field('name').value.trim() || subject,
    subject,
    html,
    text: textPartOf(html),
    audience: field('audience').value as CampaignEntry['audience'],
    recipients: parseRecipients(),
    templateId: state.activeTemplateId ?? null,
  };
}

function deliveryWords(campaign: DeskCampaign): string {
  const { sentCount: count, unreached } = campaign;
  if (count === undefined) return 'Broadcast queued for delivery.';
  const readers = count === 1 ? 'recipient' : 'recipients';
  // A paused delivery is told as stopped, not as sent. The trim removes the space left over when
  // unreached is empty.
  return stopWords(campaign) ?? `Broadcast sent to ${count} ${readers}. ${unreached}`.trim();
}
