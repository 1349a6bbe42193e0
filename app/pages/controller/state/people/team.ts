/*
 * Switches the team broadcast on or off, first in the desk's state and then for the server over
 * the socket.
 */
import { hosted } from '../../../shared/hosted.ts';
import { attempt } from '../../../shared/notices.ts';
import { desk, type Team } from '../desk.ts';
import { socket } from '../events.ts';

/** Everything on air also goes to the team's render pages while this is on. */
export async function setBroadcast(on: boolean): Promise<void> {
  // Switching off keeps the token, so the server still hears which team is meant. After a failed
  // start neither the desk nor the server is told.
  const team = on ? await attempt('Team broadcast did not start', findTeam) : { ...desk.get().team, on: false };
  if (!team) return;
  desk.set({ team });
  socket.emit('broadcast:status', { active: on, token: team.token });
}

async function findTeam(): Promise<Team> {
  const info = await hosted.getTeamBroadcastInfo();
  if (!info.success) throw new Error(info.error);
  const { name, broadcast_token: token } = info.team;
  return { on: true, name, token, renderUrl: `${info.publicBaseUrl}/render1?token=${encodeURIComponent(token)}` };
}
