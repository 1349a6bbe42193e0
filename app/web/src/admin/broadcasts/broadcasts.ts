/*
 * Ties the broadcast area to the rest of the desk: it maps clicks on campaigns to their functions,
 * binds the audience field and the review, and passes on the loaders of audiences and campaigns.
 */
import type { Click } from '../desk/clicks.ts';
import { updateManualRecipients } from './audiences.ts';
import { field } from './campaignForm.ts';
import { resumeCampaign, showCampaignDetail } from './report.ts';
import { bindReview } from './review.ts';

export { loadAudiences } from './audiences.ts';
export { loadCampaigns } from './history.ts';

export const BROADCAST_CLICKS: Click[] = [
  ['data-resume-campaign', resumeCampaign],
  ['data-campaign-id', ({ dataset }) => showCampaignDetail(dataset.campaignId!)],
];

export function bindBroadcasts(): void {
  field('audience').addEventListener('change', updateManualRecipients);
  bindReview();
}
