import { ApiError } from '../../../../pages/shared/api.ts';
import type { Loose } from '../desk/reading.ts';
import { API, request } from '../desk/request.ts';
import { endInHistory, followCampaigns } from './history.ts';
import { campaignIn, type DeskCampaign } from './records.ts';

interface Delivery {
  /** What asks for it, below the mail desk's other routes. */
  route: string;
  body?: object;
  /** Whether this is the broadcast that is delivered. */
  isMeant(campaign: DeskCampaign): boolean;
}

/** How the broadcast stands after the last mail. When a proxy or the browser doesn't wait that long, the history tells. */
export async function deliver({ route, body, isMeant }: Delivery): Promise<DeskCampaign> {
  followCampaigns();
  try {
    return campaignIn(await request<Loose>(`${API}/${route}`, { method: 'POST', body, isMail: true }));
  } catch (error) {
    const campaign = isRefusal(error) ? undefined : await endInHistory(isMeant);
    if (!campaign) throw error;
    return campaign;
  }
}

/** The server's own words; whoever stands in between has others, or none. */
const isRefusal = (error: unknown) =>
  error instanceof ApiError && Boolean((error.answer as { error?: unknown } | null)?.error);

/** What is told when somebody still waits for the broadcast. */
export function stopWords({ status, sentCount = 0, unreached }: DeskCampaign): string | undefined {
  if (status !== 'paused') return undefined;
  const mails = sentCount === 1 ? 'mail' : 'mails';
  return `The delivery stopped after ${sentCount} ${mails}. ${unreached} Its report in the history resumes it.`;
}
