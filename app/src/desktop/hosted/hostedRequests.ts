/*
 * Turns what controllers ask into requests to the hosted service, and each outcome into a plain
 * result with a success flag. A call first reads the session from the key store and is refused
 * without sending when the credentials it needs are missing. Headers built from that session then
 * go out with the request. The team lookup handles its own answer; the other calls hand theirs to
 * one shared function that sorts success, refusal by the service and failure to reach it.
 */
import type { HostedRequest, Relayed, TeamBroadcastInfo } from '../../../shared/desktop.ts';
import type { Sent } from '../../../shared/looseValues.ts';
import type { KeyStore } from '../../platform/DesktopPlatform.ts';
import { messageOf } from '../../utils/errors.ts';
import { asText, isRecord, recordOf } from '../../utils/looseValues.ts';
import { type DesktopSession, readDesktopSession } from '../desktopSession.ts';
import { normalizeRemoteApiPath, normalizeRemoteChatApiPath } from './allowedPaths.ts';
import type { HostedService } from './hostedService.ts';
import type { JsonAnswer } from './jsonClient.ts';
import { broadcastTeamIn, buildRemoteSessionHeaders, findBroadcastTeam, isSuccess } from './teamBroadcast.ts';

/**
 * Read once when the module loads, so a time zone changed later shows only after a restart.
 */
const { timeZone: studioTimeZone } = new Intl.DateTimeFormat().resolvedOptions();
const METHODS = ['GET', 'POST', 'DELETE'];
const NO_TOKEN = 'No desktop session token is available.';

/**
 * The literal false, rather than boolean, lets the type checker tell a refusal from a success by
 * this field.
 */
export const refused = (error: string) => ({ success: false as const, error });
const errorIn = ({ data }: JsonAnswer) => (isRecord(data) ? asText(data.error) : '');
const messageIn = ({ data }: JsonAnswer) => (isRecord(data) ? asText(data.message) : '');

export type HostedRequests = ReturnType<typeof hostedRequests>;

/** All that controllers ask of the hosted service, with the operator's session. Every request is answered. */
export function hostedRequests(hosted: HostedService, keyStore: KeyStore) {
  // Read again for every call, so no request works with a session remembered from an earlier one.
  const session = () => readDesktopSession(keyStore);

  const findTeam = async (): Promise<TeamBroadcastInfo> => {
    const operator = session();
    if (!operator || !hasCredentials(operator)) return refused(NO_TOKEN);
    try {
      const answer = await findBroadcastTeam(hosted.request, operator);
      const team = broadcastTeamIn(answer);
      if (!team) return teamNotFound(answer, operator);
      // The address is awaited inside the try as well: if it can't be found, the caller gets a
      // refusal although the team was.
      return { success: true, team, publicBaseUrl: (await hosted.address()).outputs };
    } catch (error) {
      console.error('[Desktop Broadcast] Could not load team broadcast info:', messageOf(error));
      return refused(messageOf(error));
    }
  };

  // Needs the render token; a cookie alone, enough for the other requests, is refused here. The
  // outer call fixes path and wording, the inner one runs for each update.
  const broadcast =
    (path: string, name: string, bodyOf: (update: object) => object) =>
    async (update: unknown): Promise<Relayed> => {
      const operator = session();
      if (!operator?.render_token) return refused('No desktop render token is available.');
      const headers = buildRemoteSessionHeaders(operator);
      const body = bodyOf(recordOf(update));
      return passOn(
        () => hosted.request(path, { method: 'POST', headers, body }),
        (answer) => errorIn(answer) || `Remote ${name} failed (${answer.statusCode}).`,
        `[Desktop Broadcast] Could not send remote ${name}:`,
      );
    };

  const request =
    (name: string, allowed: (path: string) => string) =>
    async (payload: Sent<HostedRequest>): Promise<Relayed> => {
      const operator = session();
      if (!operator || !hasCredentials(operator)) return refused(NO_TOKEN);
      const { method: asked, path, body } = recordOf(payload);
      // A missing or empty method counts as GET, and post becomes POST before the list is
      // consulted.
      const method = asText(asked || 'GET').toUpperCase();
      if (!METHODS.includes(method)) return refused(`Unsupported ${name.toLowerCase()} request method.`);
      const headers = buildRemoteSessionHeaders(operator);
      // The path is checked inside the callback on purpose: the filters throw on a path they don't
      // allow, and only there does passOn catch that and make it a refusal. GET carries no body;
      // the other methods send an empty object when none was given.
      return passOn(
        async () =>
          hosted.request(allowed(asText(path)), { method, headers, ...(method !== 'GET' && { body: body ?? {} }) }),
        (answer) => messageIn(answer) || errorIn(answer) || `${name} request failed (${answer.statusCode}).`,
        `[Desktop ${name}] Request failed:`,
      );
    };

  // The update is spread first, so broadcast and studioTimeZone replace fields of the same name
  // from the caller. The background request ignores the caller's path and uses its fixed one.
  return {
    findTeam,
    updateTeam: broadcast('/api/update', 'update', (update) => ({ ...update, broadcast: true, studioTimeZone })),
    updateTeamStage: broadcast('/api/stage-timer/update', 'StageTimer update', (update) => update),
    schedule: request('Scheduler', normalizeRemoteApiPath),
    chat: request('Chat', normalizeRemoteChatApiPath),
    background: request('Background', () => '/api/settings/render-background'),
  };
}

const hasCredentials = ({ render_token, remote_cookie }: DesktopSession) => Boolean(render_token || remote_cookie);

/**
 * A refusal carries a statusCode only if the service answered; when send throws, there is just the
 * error text. Callers can tell the two apart by that.
 */
async function passOn(
  send: () => Promise<JsonAnswer>,
  refusalOf: (answer: JsonAnswer) => string,
  failure: string,
): Promise<Relayed> {
  try {
    const answer = await send();
    if (isSuccess(answer)) return { success: true, data: answer.data };
    return { ...refused(refusalOf(answer)), statusCode: answer.statusCode };
  } catch (error) {
    console.error(failure, messageOf(error));
    return refused(messageOf(error));
  }
}

function teamNotFound(answer: JsonAnswer | undefined, { remote_cookie, render_token }: DesktopSession) {
  // Zero means that nothing was asked: a stored cookie such as "a=" counts as a credential but
  // normalizes to no header, and without a render token no lookup is left. The message then says
  // "no response". A 200 whose team can't broadcast ends here too, with 200 in the message.
  const statusCode = answer?.statusCode ?? 0;
  const error = (answer && errorIn(answer)) || null;
  // Logs whether credentials exist, not their values.
  console.error('[Desktop Broadcast] Active team lookup failed:', {
    statusCode,
    error,
    hasCookie: Boolean(remote_cookie),
    hasRenderToken: Boolean(render_token),
  });
  return { ...refused(error ?? `Could not load active team (${statusCode || 'no response'}).`), statusCode };
}
