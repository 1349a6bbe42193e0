import { ApiError } from '../../../../pages/shared/api.ts';
import { closeDialog } from '../desk/dialogs.ts';
import type { Loose } from '../desk/reading.ts';
import { API, request } from '../desk/request.ts';
import { showToast } from '../desk/toast.ts';
import { campaignInHistory, isOnItsWay } from './history.ts';
import type { DeskCampaign } from './records.ts';

interface Delivery {
  /** What asks for it, below the mail desk's other routes. */
  route: string;
  body?: object;
  /** Where somebody waits for its end. */
  dialog: string;
  /** Whether this is the broadcast that is delivered. */
  isMeant(campaign: DeskCampaign): boolean;
}

/** Answers after the last mail. When a proxy or the browser doesn't wait that long, the history tells the end. */
export async function deliver({ route, body, dialog, isMeant }: Delivery): Promise<Loose> {
  try {
    return await request<Loose>(`${API}/${route}`, { method: 'POST', body });
  } catch (error) {
    const campaign = isRefusal(error) ? undefined : await campaignInHistory(isMeant);
    if (!campaign) throw error;
    closeDialog(dialog);
    const delivered = await followed(campaign, isMeant);
    return { campaign: delivered, sent: delivered.sentCount };
  }
}

/** The server's own words; whoever stands in between has others, or none. */
const isRefusal = (error: unknown) =>
  error instanceof ApiError && Boolean((error.answer as { error?: unknown } | null)?.error);

async function followed(campaign: DeskCampaign, isMeant: Delivery['isMeant']): Promise<DeskCampaign> {
  let now = campaign;
  if (isOnItsWay(now)) showToast('The delivery takes longer and goes on. The delivery history follows it.');
  while (isOnItsWay(now)) now = (await campaignInHistory(isMeant)) ?? now;
  if (now.status !== 'paused') return now;
  throw new Error(`The delivery stopped after ${now.sentCount ?? 0} mails. Its report in the history resumes it.`);
}
