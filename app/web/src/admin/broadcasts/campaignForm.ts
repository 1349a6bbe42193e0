import { part } from '../desk/page.ts';

/** What is said about a broadcast, beside the e-mail itself. */
export const CAMPAIGN_FIELDS = ['name', 'accountId', 'audience', 'subject', 'preheader', 'recipients'] as const;
type CampaignField = (typeof CAMPAIGN_FIELDS)[number];

export const campaignForm = () => part<HTMLFormElement>('campaignForm');

export const field = <Kind extends HTMLElement = HTMLInputElement>(name: CampaignField) =>
  campaignForm().elements.namedItem(name) as Element as Kind;

/** What e-mails lead to; a site that runs by itself only knows where it was opened. */
export const website = () => campaignForm().dataset.website || location.origin;
