/*
 * Loads a team for the signed-in caller and puts it on the request, or refuses by throwing. Two
 * paths exist: `requireTeam` takes the caller's active team, `validateTeamAccess` the one named in
 * the address. Both need `request.user` to be set by then.
 */
import type { RequestHandler } from 'express';
import { NO_SESSION } from '../../shared/session.ts';
import type { TeamRole } from '../../shared/teamRoles.ts';
import type { TeamWithRole } from '../repositories/TeamRepository.ts';
import type { TeamService } from '../services/TeamService.ts';
import { refusal, ServiceError } from '../utils/errors.ts';
import { leadingInteger } from '../utils/looseValues.ts';

declare global {
  namespace Express {
    interface Request {
      /** The caller's active team, set by `requireTeam`. */
      activeTeam?: TeamWithRole;
      /** The team that the path names, set by `validateTeamAccess`. */
      team?: TeamWithRole;
    }
  }
}

/** Guards for routes that work in a team's context. */
export class TeamMiddleware {
  constructor(private readonly teams: TeamService) {}

  requireTeam(): RequestHandler {
    return (request, _response, next) => {
      if (!request.user) throw refusal(NO_SESSION, 401);
      try {
        request.activeTeam = this.teams.getActiveTeam(request.user.id) ?? undefined;
      } catch {
        // Whatever went wrong in the lookup, the caller gets this one message.
        throw refusal('Failed to load team context', 500);
      }
      if (request.activeTeam) next();
      else throw refusal('No active team. Please create or join a team first.');
    };
  }

  /**
   * Must stand after `requireTeam`: it reads the role from `activeTeam`, and a team set by
   * `validateTeamAccess` doesn't count here.
   */
  requireTeamRole(allowedRoles: readonly TeamRole[]): RequestHandler {
    return ({ activeTeam }, _response, next) => {
      if (!activeTeam) throw refusal('Team context required');
      if (allowedRoles.includes(activeTeam.role)) next();
      else throw refusal(`Insufficient permissions. Required role: ${allowedRoles.join(' or ')}`, 403);
    };
  }

  validateTeamAccess(): RequestHandler {
    return (request, _response, next) => {
      const teamId = leadingInteger(request.params.teamId);
      // A missing number and 0 are both refused, before the session is looked at.
      if (!teamId) throw refusal('Invalid team ID');
      if (!request.user) throw refusal(NO_SESSION, 401);
      try {
        request.team = this.teams.getTeam(teamId, request.user.id) ?? undefined;
      } catch (error) {
        // Refusals of the service keep their own message and status; other errors are hidden
        // behind a 500.
        throw error instanceof ServiceError ? error : refusal('Failed to validate team access', 500);
      }
      if (request.team) next();
      else throw refusal('Team not found', 404);
    };
  }
}
