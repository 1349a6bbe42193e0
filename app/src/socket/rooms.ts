/** Callers and pages that nobody signed in. */
export const GUEST = 'guest';
/** Render pages of one person in the browser of another, who has templates of his own. */
export const VISITORS = 'visitors';
/** Stage timers and prompters of this studio, shown without a team. */
export const LOCAL_DISPLAY_ROOM = 'torva_local_displays';

export const userRoom = (user: number | string) => `user_${user}`;
/** The controllers that follow the show of a room, without its outputs. */
export const deskRoom = (room: string) => `desk_${room}`;
export const musicRoom = (account: number) => `music_${account}`;
export const teamRoom = (broadcastToken: string) => `team_${broadcastToken}`;

/** A room as logs may show it: of a team's token only the beginning. */
export const loggedRoom = (room: string) => room.replace(/^(team_.{8}).+/, '$1…');

const LOCAL_NAME = /^(localhost|0\.0\.0\.0|::1)$|\.local$/;
const PRIVATE_ADDRESS = /^(127\.|10\.|192\.168\.|172\.(\d{1,3})\.)/;

/** Whether a `Host` names this computer or one of the studio's network. */
export function isLocalDisplayHost(host: unknown): boolean {
  const name = hostName(
    String(host ?? '')
      .trim()
      .toLowerCase(),
  );
  if (LOCAL_NAME.test(name)) return true;
  const address = PRIVATE_ADDRESS.exec(name);
  if (!address) return false;
  return address[2] === undefined || (Number(address[2]) >= 16 && Number(address[2]) <= 31);
}

function hostName(host: string): string {
  const bracketed = /^\[(.*?)\]/.exec(host);
  return bracketed ? bracketed[1]! : host.split(':')[0]!;
}
