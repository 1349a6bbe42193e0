import { isPrivateAddress } from '../utils/web/privateAddress.ts';

/** Callers and pages that nobody signed in. */
export const GUEST = 'guest';
/** Where outputs would be that belong to nobody any more. No page is in it. */
export const NOBODY = 'nobody';
/** Render pages of one person in the browser of another, who has templates of his own. */
export const VISITORS = 'visitors';
/** An account's outputs that were opened without a token of the account: they hear its programme, and nothing private. */
export const BARE_OUTPUTS = 'bare outputs';
/** Stage timers and prompters of this studio, shown without a team. */
export const LOCAL_DISPLAY_ROOM = 'torva_local_displays';

export const userRoom = (account: number) => `user_${account}`;
/** The controllers that follow the show of a room, without its outputs. */
export const deskRoom = (room: string) => `desk_${room}`;
export const musicRoom = (account: number) => `music_${account}`;
export const teamRoom = (broadcastToken: string) => `team_${broadcastToken}`;

/** A room as logs may show it: of a team's token only the beginning. */
export const loggedRoom = (room: string) => room.replace(/^(team_.{8}).+/, '$1…');

const LOCAL_NAME = /^(localhost|0\.0\.0\.0|::1)$|\.local$/;

/** Whether a `Host` names this computer or one of the studio's network. */
export function isLocalDisplayHost(host: unknown): boolean {
  const name = hostName(
    String(host ?? '')
      .trim()
      .toLowerCase(),
  );
  return LOCAL_NAME.test(name) || isPrivateAddress(name);
}

function hostName(host: string): string {
  const bracketed = /^\[(.*?)\]/.exec(host);
  return bracketed ? bracketed[1]! : host.split(':')[0]!;
}
