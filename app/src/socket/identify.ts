/*
 * Works out from the handshake of a new connection who owns it, which rooms it belongs in and how
 * it may act as an output or display. With a render token, that token alone decides whose output
 * the page shows, and the visitor's own sign-in can only add a mark to it. Without one, the
 * sign-in decides, then the desktop's operator, and at last the guest room. Rooms are only named
 * here, not joined.
 */
import type { AppContainer } from '../appContainer.ts';
import { isDesktopRuntime } from '../config/index.ts';
import {
  type Caller,
  callerOf,
  findLocalOperator,
  isFromOtherSite,
  isLocalOperator,
  mayUseSession,
} from '../middleware/localOperator.ts';
import { outputOwnerOf } from '../middleware/outputOwner.ts';
import type { UserRecord } from '../repositories/UserRepository.ts';
import { messageOf } from '../utils/errors.ts';
import { asText } from '../utils/looseValues.ts';
import { cookiesNamed } from '../utils/web/cookies.ts';
import { isOwnAddress } from '../utils/web/ownAddress.ts';
import type { HubSocket, HubSocketState } from './hubState.ts';
import {
  BARE_OUTPUTS,
  GUEST,
  isLocalDisplayHost,
  LOCAL_DISPLAY_ROOM,
  NOBODY,
  teamRoom,
  userRoom,
  VISITORS,
} from './rooms.ts';

type Handshake = HubSocket['handshake'];
type Identified = HubSocketState & { rooms: string[] };
/**
 * The part that depends on the owner. What is left out here, identify adds itself from the
 * handshake.
 */
type Belonging = Omit<Identified, 'isLocalDisplay' | 'output' | 'isPainted' | 'connectedAt'>;

/** Finds out whom a new connection belongs to, and with that the rooms it is in for as long as it lasts. */
export function identify(handshake: Handshake, container: AppContainer): Identified {
  const { renderToken, localDisplay, output, isPainted } = handshake.auth;
  const caller = callerOf({ socket: { remoteAddress: handshake.address }, headers: handshake.headers });
  // An empty token counts as none, which makes the page a controller. Any other value makes it a
  // render page, even when it matches nobody.
  const isRenderClient = renderToken !== undefined && renderToken !== null && renderToken !== '';
  const belonging = isRenderClient
    ? visited(ownerOfRenderPage(asText(renderToken), container), signedInUser(handshake, caller, container), container)
    : ownerOfController(handshake, caller, container);
  const isLocalDisplay = Boolean(localDisplay) && isOfThisStudio(caller);
  const rooms = isLocalDisplay ? [...belonging.rooms, LOCAL_DISPLAY_ROOM] : belonging.rooms;
  // The rooms follow the spread, else the display room would be lost again. Only the numbers 1 and
  // 2 count as an output: with '1' as text, both output and isPainted stay unset.
  return {
    ...belonging,
    isLocalDisplay,
    rooms,
    connectedAt: performance.now(),
    ...((output === 1 || output === 2) && { output, isPainted: isPainted === true && !belonging.isTeamBroadcast }),
  };
}

/** Pages of other sites steer no display, also where a foreign name leads a browser of this computer to it. */
function isOfThisStudio(caller: Caller): boolean {
  if (isFromOtherSite(caller)) return false;
  if (isLocalDisplayHost(caller.host)) return true;
  // Callers from this computer's own addresses must pass as the operator; other devices may come
  // under any host name. Off the desktop, only the host name counts.
  return isDesktopRuntime() && (isLocalOperator(caller) || !isOwnAddress(caller.peerAddress ?? ''));
}

function ownerOfRenderPage(token: string, container: AppContainer): Belonging {
  const page = { isRenderClient: true, isTeamBroadcast: false };
  const { account, team } = outputOwnerOf(token, container);
  if (account) {
    const roomName = userRoom(account.id);
    // Only the account's own token gives the page a userId. Another token that leads to the same
    // account gets the same programme, but as a team broadcast.
    return token === account.render_token
      ? { ...page, userId: account.id, roomName, rooms: [roomName] }
      : { ...page, isTeamBroadcast: true, roomName, rooms: [roomName, BARE_OUTPUTS] };
  }
  if (team?.broadcast_token) {
    const { broadcast_token: broadcastToken } = team;
    const roomName = teamRoom(broadcastToken);
    return { ...page, isTeamBroadcast: true, broadcastToken, roomName, rooms: [roomName] };
  }
  console.warn(`[Socket] Invalid or unknown render token ${token.slice(0, 8)}…`);
  // On a desktop its guests are the studio's own pages. Here anybody may be one, and put on air what he likes.
  return isDesktopRuntime()
    ? { ...page, userId: GUEST, roomName: GUEST, rooms: [GUEST] }
    : { ...page, isTeamBroadcast: true, roomName: NOBODY, rooms: [] };
}

/** Marks a page that somebody opened in his own browser although it isn't his, nor one of his teams'. */
function visited(page: Belonging, visitor: UserRecord | null, container: AppContainer): Belonging {
  // Without a sign-in there is nobody to compare with, so the page stays unmarked. An owner is
  // recognised by his room, also on his bare outputs.
  if (!visitor || page.rooms.includes(userRoom(visitor.id))) return page;
  const team = page.broadcastToken && container.resolve('teamRepository').findByBroadcastToken(page.broadcastToken);
  if (team && container.resolve('teamService').hasEntered(team.id, visitor.id)) return page;
  return { ...page, rooms: [...page.rooms, VISITORS] };
}

function ownerOfController(handshake: Handshake, caller: Caller, container: AppContainer): Belonging {
  const page = { isRenderClient: false, isTeamBroadcast: false };
  const user = signedInUser(handshake, caller, container);
  if (!user) return { ...page, userId: GUEST, roomName: GUEST, rooms: [GUEST] };
  const roomName = userRoom(user.id);
  const belonging = { ...page, userId: user.id, roomName };
  const teamRoomName = activeTeamRoom(user.id, container);
  return teamRoomName
    ? { ...belonging, teamRoomName, rooms: [roomName, teamRoomName] }
    : { ...belonging, rooms: [roomName] };
}

function signedInUser(handshake: Handshake, caller: Caller, container: AppContainer): UserRecord | null {
  const cookies = mayUseSession(caller) ? handshake.headers.cookie : undefined;
  // A token in the handshake goes before the cookie, and counts even where the session may not be
  // used.
  const token = handshake.auth.token || cookiesNamed('token', cookies)[0];
  // This stands outside the try: an error thrown here leaves identify, while a null goes on to the
  // operator.
  const account = token ? container.resolve('authService').verifyToken(asText(token)) : null;
  if (account) return account;
  try {
    const operator = findLocalOperator(caller, container.resolve('userRepository'));
    if (operator) console.log(`[Socket] A page without a session is taken as this desktop's operator, ${operator.id}`);
    return operator;
  } catch (error) {
    console.warn(`[Socket] Desktop account not found: ${messageOf(error)}`);
    return null;
  }
}

/**
 * Trouble with the team costs a controller only the team's room; it keeps its own.
 */
function activeTeamRoom(userId: number, container: AppContainer): string | undefined {
  try {
    const token = container.resolve('teamService').getActiveTeam(userId)?.broadcast_token;
    return token ? teamRoom(token) : undefined;
  } catch (error) {
    console.warn('[Socket] Failed joining active team room:', messageOf(error));
    return undefined;
  }
}
