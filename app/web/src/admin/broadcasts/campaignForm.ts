import { part } from '../desk/page.ts';

/** What is said about a broadcast, beside the e-mail itself. */
export const CAMPAIGN_FIELDS = ['name', 'accountId', 'audience', 'subject', 'preheader', 'recipients'] as const;
type CampaignField = (typeof CAMPAIGN_FIELDS)[number];

export const campaignForm = () => part<HTMLFormElement>('campaignForm');

export const field = <Kind extends HTMLElement = HTMLInputElement>(name: CampaignField) =>
  campaignForm().elements.namedItem(name) as Element as Kind;
