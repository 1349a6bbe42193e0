import { messageOf } from '../../utils/errors.ts';
import { asText, isRecord } from '../../utils/looseValues.ts';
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
export function broadcastTeamIn(answer: JsonAnswer | undefined): Record<string, unknown> | undefined {
  if (!answer || !isSuccess(answer) || !isRecord(answer.data)) return undefined;
  const { team } = answer.data;
  return isRecord(team) && team.broadcast_token ? team : undefined;
}

/**
 * Asks for the active team, then for any team with a broadcast token, then with the render token alone, then the
 * server on this computer. Gives the last answer that came.
 */
export async function findBroadcastTeam(
  hosted: Requester,
  local: Requester,
  session: DesktopSession,
): Promise<JsonAnswer | undefined> {
  const headers = buildRemoteSessionHeaders(session);
  let answer: JsonAnswer | undefined;
  if (headers.Cookie) answer = await activeOrFirstTeam(hosted, headers, true);
  if (!broadcastTeamIn(answer) && session.render_token) {
    answer = await hosted('/api/teams/active-by-token', { headers: { 'X-Render-Token': session.render_token } });
  }
  if (broadcastTeamIn(answer)) return answer;
  try {
    return await activeOrFirstTeam(local, {}, false);
  } catch (error) {
    console.warn('[Desktop Broadcast] Local team lookup fallback failed:', messageOf(error));
    return answer;
  }
}

async function activeOrFirstTeam(
  request: Requester,
  headers: Record<string, string>,
  makeActive: boolean,
): Promise<JsonAnswer> {
  const active = await request('/api/teams/active', { headers });
  return broadcastTeamIn(active) ? active : requestFirstBroadcastTeam(request, headers, makeActive);
}

async function requestFirstBroadcastTeam(
  request: Requester,
  headers: Record<string, string>,
  makeActive: boolean,
): Promise<JsonAnswer> {
  const answer = await request('/api/teams', { headers });
  const teams = isRecord(answer.data) && Array.isArray(answer.data.teams) ? answer.data.teams : [];
  const team = teams.find((candidate) => isRecord(candidate) && candidate.broadcast_token);
  if (!isSuccess(answer) || !team) return answer;
  if (makeActive && team.id) {
    await request(`/api/teams/switch/${encodeURIComponent(asText(team.id))}`, { method: 'POST', headers }).catch(
      (error) => console.warn('[Desktop Broadcast] Could not switch fallback team remotely:', messageOf(error)),
    );
  }
  return { statusCode: 200, headers: answer.headers, data: { team } };
}
