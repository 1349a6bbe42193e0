/*
 * Loads the list of broadcasts, draws it and goes on loading while one of them is being sent. Each
 * drawing puts the records into state.campaigns and, if one has the status "sending", sets the
 * timer for the next load, so the polling ends by itself. endInHistory waits for the end of a
 * single broadcast by means of the same loads. They share one timer, which is cleared before it is
 * set again.
 */
import { fillList } from '../../scripts/fillList.ts';
import { formatDate } from '../desk/dates.ts';
import { loadList } from '../desk/loadList.ts';
import { note, part, say, setText } from '../desk/page.ts';
import type { Loose } from '../desk/reading.ts';
import { state } from '../desk/state.ts';
import { type DeskCampaign, normalizeCampaign } from './records.ts';

const FOLLOW_MS = 2000;

let next: ReturnType<typeof setTimeout> | undefined;
/**
 * Outlives a single load, since an answer with an error says nothing reliable about what is still
 * being sent.
 */
let isFollowed = false;

const isOnItsWay = ({ status }: DeskCampaign) => status === 'sending';

/** Shows what was sent. While a broadcast is on its way, the list follows it. */
export function loadCampaigns(): Promise<boolean> {
  clearTimeout(next);
  return loadList('campaigns', ['campaigns', 'items', 'results'], renderCampaigns);
}

export function followCampaigns(): void {
  // However often this is called, one load is pending: a second call after 1500 ms moves it to
  // 3500 ms after the first.
  clearTimeout(next);
  next = setTimeout(loadCampaigns, FOLLOW_MS);
}

/** A broadcast once nothing more of it is sent; undefined when the history doesn't have it. */
export async function endInHistory(isMeant: (campaign: DeskCampaign) => boolean): Promise<DeskCampaign | undefined> {
  for (;;) {
    // The drawing may have set the timer again. Cleared here, it doesn't load a second time beside
    // this loop.
    clearTimeout(next);
    await new Promise((resolve) => setTimeout(resolve, FOLLOW_MS));
    const isLoaded = await loadCampaigns();
    const campaign = state.campaigns.find(isMeant);
    // A failed load decides nothing, even if the older list in state has the broadcast, so another
    // round follows. After a good load, a broadcast that is "sending" means another round too;
    // "paused" counts as an end, and no match gives undefined.
    if (isLoaded && !(campaign && isOnItsWay(campaign))) return campaign;
  }
}

function renderCampaigns(entries: Loose[], error?: string): void {
  const campaigns = entries.map(normalizeCampaign);
  state.campaigns = campaigns;
  // One look that fails doesn't end it.
  isFollowed = error ? isFollowed : campaigns.some(isOnItsWay);
  if (isFollowed) followCampaigns();
  setText('campaignCount', campaigns.length === 1 ? '1 broadcast' : `${campaigns.length} broadcasts`);
  const progress = campaigns.filter(isOnItsWay).map(progressOf).join(' ');
  say('deliveryProgress', error ? `The delivery history doesn’t answer: ${error}` : progress);
  fillList('campaignList', 'campaignLine', campaigns.map(campaignLine));
  if (campaigns.length > 0) return;
  // The note is appended after fillList, which has just been given an empty list.
  part('campaignList').append(
    error ? note(error) : note('No broadcasts sent.', 'Your delivery history will appear here.'),
  );
}

const campaignLine = (campaign: DeskCampaign) => ({
  id: campaign.id,
  marks: { campaignId: String(campaign.id), status: campaign.status },
  texts: {
    name: campaign.name,
    subject: campaign.subject,
    state: stateLine(campaign),
    unreached: campaign.unreached,
    date: formatDate(campaign.createdAt),
  },
});

const progressOf = ({ name, sentCount }: DeskCampaign) =>
  `“${name}” is on its way: ${sentCount ?? 0} delivered. It goes on when you leave this page.`;

function stateLine({ status, audience, sentCount }: DeskCampaign): string {
  if (status === 'paused') return `Paused · ${sentCount ?? 0} delivered`;
  if (status === 'sending') return `Sending · ${sentCount ?? 0} delivered`;
  // Zero is a known count and reads "0 delivered"; without a count the audience is shown in its
  // place.
  return sentCount === undefined ? audience : `${sentCount} delivered`;
}
