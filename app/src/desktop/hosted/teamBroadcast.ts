import type { BroadcastTeam } from '../../../shared/desktop.ts';
import { isRecord } from '../../utils/looseValues.ts';
import type { DesktopSession } from '../desktopSession.ts';
import { normalizeCookieHeader } from './cookies.ts';
import type { JsonAnswer, Requester } from './jsonClient.ts';

/** Proves to the hosted service who is signed in on this desktop. */
export function buildRemoteSessionHeaders(session: DesktopSession): Record<string, string> {
  const cookie = normalizeCookieHeader(session.remote_cookie);
  return {
    ...(session.render_token && { 'X-Render-Token': session.render_token }),
    ...(cookie && { Cookie: cookie }),
  };
}

export const isSuccess = ({ statusCode }: JsonAnswer) => statusCode >= 200 && statusCode < 300;

/** The team in an answer, when that team can broadcast. */
export function broadcastTeamIn(answer: JsonAnswer | undefined): BroadcastTeam | undefined {
  if (!answer || !isSuccess(answer) || !isRecord(answer.data)) return undefined;
  const { team } = answer.data;
  return canBroadcast(team) ? team : undefined;
}

const canBroadcast = (team: unknown): team is BroadcastTeam => isRecord(team) && Boolean(team.broadcast_token);

/** Asks which team the account works in: with its session, and then with its render token alone. */
export async function findBroadcastTeam(hosted: Requester, session: DesktopSession): Promise<JsonAnswer | undefined> {
  const headers = buildRemoteSessionHeaders(session);
  const answer = headers.Cookie ? await hosted('/api/teams/active', { headers }) : undefined;
  if (broadcastTeamIn(answer) || !session.render_token) return answer;
  return hosted('/api/teams/active-by-token', { headers: { 'X-Render-Token': session.render_token } });
}
