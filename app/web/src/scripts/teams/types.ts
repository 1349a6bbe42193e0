import type { TeamRole } from '../../../../shared/teamRoles.ts';
export interface Team {
  id: number;
  name: string;
  role: TeamRole;
  created_at: string;
  joined_at: string;
  broadcast_token: string;
}

export interface TeamMember {
  id: number;
  user_id: number;
  email: string;
  name: string;
  role: TeamRole;
  joined_at: string;
}

export interface Invitation {
  id: number;
  email: string;
  role: TeamRole;
  created_at: string;
  expires_at: string;
  invited_by_name: string;
  invited_by_email: string;
  /** What it is accepted with. */
  token: string;
}

/** An invitation as the invited account sees it. */
export interface ReceivedInvitation extends Invitation {
  team_name: string;
}
