/*
 * Turns the team broadcast on or off: the new state goes to the desk, then over the socket with
 * the team's token. Going on first looks up the team, and without one nothing is set or sent.
 * Going off keeps its name and token.
 */
import { get } from '../../shared/api.ts';
import { desktop } from '../../shared/desktop.ts';
import { attempt, desk, type Team } from './desk.ts';
import { socket } from './events.ts';
import { tellAgain } from './relay.ts';

/** Everything on air also goes to the team's render pages while this is on. */
export async function setBroadcast(on: boolean): Promise<void> {
  const team = on ? await attempt('Team broadcast did not start', findTeam) : { ...desk.get().team, on: false };
  if (!team) return;
  desk.set({ team });
  socket.emit('broadcast:status', { active: on, token: team.token });
  if (on && !desktop) tellAgain();
}

async function findTeam(): Promise<Team> {
  if (desktop) {
    const info = await desktop.getTeamBroadcastInfo();
    if (!info.success) throw new Error(info.error);
    return teamOf(info.team, info.publicBaseUrl);
  }
  const { team } = await get<{ team: TeamRecord }>('/api/teams/active');
  return teamOf(team, location.origin);
}

interface TeamRecord {
  name: string;
  broadcast_token: string;
}

/**
 * Encoding keeps the token one query value: a+b goes out as a%2Bb.
 */
const teamOf = ({ name, broadcast_token: token }: TeamRecord, base: string): Team => ({
  on: true,
  name,
  token,
  renderUrl: `${base}/render1?token=${encodeURIComponent(token)}`,
});
