import type { RequestHandler } from 'express';
import type { TeamRole, TeamWithRole } from '../repositories/TeamRepository.ts';
import type { TeamService } from '../services/TeamService.ts';
import { messageOf } from '../utils/errors.ts';
import { leadingInteger } from '../utils/looseValues.ts';
import { refuse } from './refusals.ts';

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
    return (request, response, next) => {
      if (!request.user) return refuse(response, 401, 'Authentication required');
      try {
        request.activeTeam = this.teams.getActiveTeam(request.user.id) ?? undefined;
      } catch {
        return refuse(response, 500, 'Failed to load team context');
      }
      if (request.activeTeam) next();
      else refuse(response, 400, 'No active team. Please create or join a team first.');
    };
  }

  requireTeamRole(allowedRoles: TeamRole[]): RequestHandler {
    return ({ activeTeam }, response, next) => {
      if (!activeTeam) return refuse(response, 400, 'Team context required');
      if (allowedRoles.includes(activeTeam.role)) next();
      else refuse(response, 403, `Insufficient permissions. Required role: ${allowedRoles.join(' or ')}`);
    };
  }

  validateTeamAccess(): RequestHandler {
    return (request, response, next) => {
      const teamId = leadingInteger(request.params.teamId);
      if (!teamId) return refuse(response, 400, 'Invalid team ID');
      if (!request.user) return refuse(response, 401, 'Authentication required');
      try {
        request.team = this.teams.getTeam(teamId, request.user.id) ?? undefined;
      } catch (error) {
        const denied = messageOf(error).includes('Access denied');
        return refuse(response, denied ? 403 : 500, denied ? messageOf(error) : 'Failed to validate team access');
      }
      if (request.team) next();
      else refuse(response, 404, 'Team not found');
    };
  }
}
