/*
 * Fetches the counts in one request and writes them to the tiles. A failure ends in a warning and
 * false, not in a throw, so callers can await it beside other loads.
 */
import { wordsOf } from '../../../../pages/shared/api.ts';
import { setText } from '../desk/page.ts';
import { firstPresent, type Loose } from '../desk/reading.ts';
import { API, request } from '../desk/request.ts';

const TILES = {
  unreadContacts: ['unreadMessages', 'unread', 'unreadCount'],
  activeSenders: ['activeSenders', 'senders', 'senderCount'],
  sentCampaigns: ['sentCampaigns', 'campaigns', 'campaignCount'],
  totalUsers: ['totalUsers', 'users', 'userCount'],
};

export async function loadOverview(): Promise<boolean> {
  try {
    const answer = await request<Loose>(`${API}/overview`);
    // The counts may be nested or stand at the top level of the answer.
    const counted = (answer.overview ?? answer.stats ?? answer) as Loose;
    for (const [tile, names] of Object.entries(TILES)) setText(tile, firstPresent(counted, ...names));
    return true;
  } catch (error) {
    console.warn('[Admin Mail] Overview unavailable:', wordsOf(error));
    return false;
  }
}
