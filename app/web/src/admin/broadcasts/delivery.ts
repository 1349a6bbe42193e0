import { randomId } from '../../../../pages/shared/randomId.ts';
import type { Loose } from '../desk/reading.ts';
import { API, isRefusal, request } from '../desk/request.ts';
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
    return campaignIn(await request<Loose>(`${API}/${route}`, { method: 'POST', body, mailKey: randomId() }));
  } catch (error) {
    const campaign = isRefusal(error) ? undefined : await endInHistory(isMeant);
    if (!campaign) throw error;
    return campaign;
  }
}

/** What is told when somebody still waits for the broadcast. */
export function stopWords({ status, sentCount = 0, unreached }: DeskCampaign): string | undefined {
  if (status !== 'paused') return undefined;
  const mails = sentCount === 1 ? 'mail' : 'mails';
  return `The delivery stopped after ${sentCount} ${mails}. ${unreached} Its report in the history resumes it.`;
}
