import type { Request, RequestHandler } from 'express';
import { type Refusal, refuse, refusingByMessage } from '../middleware/refusals.ts';
import type { TeamService } from '../services/TeamService.ts';
import { asText, leadingInteger } from '../utils/looseValues.ts';
import { typedIn } from './answers.ts';

const DENIED: Refusal = ['Access denied', 403];

const teamOf = (request: Request) => leadingInteger(request.params.teamId);
const callerOf = (request: Request) => request.user!.id;

/** Teams over HTTP; every route stands behind a guard that knows the caller. */
export class TeamController {
  constructor(private readonly teams: TeamService) {}

  readonly getMyTeams: RequestHandler = (request, response) => {
    response.json({ teams: this.teams.getUserTeams(callerOf(request)) });
  };

  readonly createTeam: RequestHandler = (request, response) => {
    const { name } = typedIn(request, 'name');
    if (!name) return refuse(response, 400, 'Team name is required');
    response.json({ success: true, team: this.teams.createTeam(callerOf(request), name) });
  };

  readonly getActiveTeam: RequestHandler = (request, response) => {
    const userId = callerOf(request);
    console.log(`[TeamController] Active team of user ${userId} requested`);
    const team = this.teams.getActiveTeam(userId);
    if (!team) {
      console.log(`[TeamController] User ${userId} has no active team`);
      return refuse(response, 404, 'No active team found');
    }
    console.log(`[TeamController] Active team ${team.id}, broadcast token: ${team.broadcast_token ? 'yes' : 'no'}`);
    response.json({ team });
  };

  readonly switchTeam = refusingByMessage([['not a member', 403]], (request, response) => {
    const team = this.teams.switchTeam(callerOf(request), teamOf(request));
    response.json({ success: true, team, message: 'Active team switched' });
  });

  readonly getTeam = refusingByMessage([DENIED], (request, response) => {
    const team = this.teams.getTeam(teamOf(request), callerOf(request));
    if (!team) return refuse(response, 404, 'Team not found');
    response.json({ team });
  });

  readonly updateTeam = refusingByMessage([DENIED], (request, response) => {
    const { name } = request.body ?? {};
    if (typeof name === 'object') return refuse(response, 400, 'Team name must be text');
    this.teams.updateTeam(teamOf(request), callerOf(request), name === undefined ? {} : { name: asText(name) });
    response.json({ success: true, team: this.teams.getTeam(teamOf(request), callerOf(request)) });
  });

  readonly deleteTeam = refusingByMessage([DENIED, ['Cannot delete', 400]], (request, response) => {
    this.teams.deleteTeam(teamOf(request), callerOf(request));
    response.json({ success: true, message: 'Team deleted successfully' });
  });

  readonly getMembers = refusingByMessage([DENIED], (request, response) => {
    response.json({ members: this.teams.getTeamMembers(teamOf(request), callerOf(request)) });
  });

  readonly inviteUser = refusingByMessage([DENIED, ['already', 400]], (request, response) => {
    const { email, role } = typedIn(request, 'email', 'role');
    if (!email) return refuse(response, 400, 'Email is required');
    const invitation = this.teams.inviteUser(teamOf(request), callerOf(request), email, role || 'member');
    response.json({ success: true, invitation });
  });

  readonly addUserDirectly = refusingByMessage(
    [DENIED, ['not found', 400], ['already a member', 400]],
    (request, response) => {
      const { email } = typedIn(request, 'email');
      if (!email) return refuse(response, 400, 'Email is required');
      const added = this.teams.addUserDirectly(teamOf(request), callerOf(request), email);
      const { password_hash: _hash, render_token: _token, ...user } = added;
      response.json({ success: true, message: 'User added to team', user });
    },
  );

  readonly getInvitations = refusingByMessage([DENIED], (request, response) => {
    response.json({ invitations: this.teams.getTeamInvitations(teamOf(request), callerOf(request)) });
  });

  readonly cancelInvitation = refusingByMessage([DENIED, ['Invitation not found', 404]], (request, response) => {
    this.teams.cancelInvitation(leadingInteger(request.params.invitationId), callerOf(request));
    response.json({ success: true, message: 'Invitation cancelled' });
  });

  readonly acceptInvitation = refusingByMessage(
    [
      ['Invalid', 400],
      ['expired', 400],
      ['accepted', 400],
      ['already a member', 400],
    ],
    (request, response) => {
      const { token } = typedIn(request, 'token');
      if (!token) return refuse(response, 400, 'Invitation token is required');
      const team = this.teams.acceptInvitation(token, callerOf(request));
      response.json({ success: true, team, message: 'You have joined the team' });
    },
  );

  readonly removeMember = refusingByMessage(
    [DENIED, ['Only the team owner', 403], ['Cannot remove', 400], ['Use the leave', 400]],
    (request, response) => {
      this.teams.removeMember(teamOf(request), callerOf(request), leadingInteger(request.params.userId));
      response.json({ success: true, message: 'Member removed from team' });
    },
  );

  readonly updateMemberRole = refusingByMessage(
    [DENIED, ['Invalid role', 400], ['Cannot change', 400]],
    (request, response) => {
      const { role } = typedIn(request, 'role');
      if (!role) return refuse(response, 400, 'Role is required');
      const member = leadingInteger(request.params.userId);
      this.teams.updateMemberRole(teamOf(request), callerOf(request), member, role);
      response.json({ success: true, message: 'Member role updated' });
    },
  );

  readonly transferOwnership = refusingByMessage([DENIED, ['must be a member', 400]], (request, response) => {
    const newOwner = leadingInteger(request.body?.new_owner_id);
    if (!newOwner) return refuse(response, 400, 'New owner ID is required');
    this.teams.transferOwnership(teamOf(request), callerOf(request), newOwner);
    response.json({ success: true, message: 'Ownership transferred successfully' });
  });

  readonly leaveTeam = refusingByMessage([['must transfer ownership', 400]], (request, response) => {
    this.teams.leaveTeam(teamOf(request), callerOf(request));
    response.json({ success: true, message: 'You have left the team' });
  });
}
