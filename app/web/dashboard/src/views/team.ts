/*
 * Asks the server for the active team; a request that fails is logged and gives undefined, so a
 * caller needs no catch of its own.
 */
import type { Team as OwnTeam } from '../../../src/scripts/teams/types.ts';
import { answerOf } from '../server.ts';

export interface Team extends OwnTeam {
  member_count?: number;
  live_mode?: boolean;
  is_live_mode?: boolean;
}

/** Undefined for who has none. */
export async function findActiveTeam(): Promise<Team | undefined> {
  try {
    return (await answerOf<{ team: Team }>('/api/teams/active')).team;
  } catch (error) {
    console.error('Error fetching active team:', error);
  }
}
