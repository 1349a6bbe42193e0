import type { CalendarOwner } from '../../repositories/scheduler/SchedulerRepository.ts';
import type { TeamWithRole } from '../../repositories/TeamRepository.ts';
import { refusal } from '../../utils/errors.ts';
import { asText, leadingInteger } from '../../utils/looseValues.ts';
import type { TeamService } from '../TeamService.ts';

export const TEAM_SCOPE = 'team';
export const PERSONAL_SCOPE = 'personal';
type ScopeChoice = typeof TEAM_SCOPE | typeof PERSONAL_SCOPE;

/** The calendar that a request works on, and which ones its user could have. */
export interface SchedulerScope {
  requestedScope: ScopeChoice;
  calendarScope: ScopeChoice;
  availableScopes: { team: boolean; personal: true };
  owner: CalendarOwner;
  team: TeamWithRole | null;
}

export function normalizeSchedulerScopeChoice(value: unknown): ScopeChoice {
  return asText(value).trim().toLowerCase() === PERSONAL_SCOPE ? PERSONAL_SCOPE : TEAM_SCOPE;
}

/**
 * A user without a team who asks for the team's calendar gets the personal one. Whoever names a team means no other: he
 * may have switched since he saw its calendar.
 */
export function resolveSchedulerDataScope(
  userId: number,
  requestedScope: unknown,
  teams: Pick<TeamService, 'getActiveTeam' | 'getTeam'>,
  teamId?: unknown,
): SchedulerScope {
  const choice = normalizeSchedulerScopeChoice(requestedScope);
  const named = leadingInteger(teamId);
  const team = named > 0 ? teams.getTeam(named, userId) : teams.getActiveTeam(userId);
  if (named > 0 && !team) throw refusal('Team not found', 404);
  const shared = { requestedScope: choice, availableScopes: { team: team !== null, personal: true as const } };
  return choice === TEAM_SCOPE && team
    ? { ...shared, calendarScope: TEAM_SCOPE, owner: { scopeType: 'team', teamId: team.id }, team }
    : { ...shared, calendarScope: PERSONAL_SCOPE, owner: { scopeType: 'user', userId }, team: null };
}
