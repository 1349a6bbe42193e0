import type { Team as OwnTeam } from '../../../src/scripts/teams/types.ts';

export interface Team extends OwnTeam {
  member_count?: number;
  live_mode?: boolean;
  is_live_mode?: boolean;
}
