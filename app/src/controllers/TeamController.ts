import type { Request, RequestHandler } from 'express';
import type { TeamService } from '../services/TeamService.ts';
import { withoutSecrets } from '../services/UserService.ts';
import { refusal } from '../utils/errors.ts';
import { asText, leadingInteger } from '../utils/looseValues.ts';
import { typedIn } from './answers.ts';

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
    if (!name) throw refusal('Team name is required');
    response.json({ success: true, team: this.teams.createTeam(callerOf(request), name) });
  };

  readonly getActiveTeam: RequestHandler = (request, response) => {
    const userId = callerOf(request);
    console.log(`[TeamController] Active team of user ${userId} requested`);
    const team = this.teams.getActiveTeam(userId);
    if (!team) {
      console.log(`[TeamController] User ${userId} has no active team`);
      throw refusal('No active team found', 404);
    }
    console.log(`[TeamController] Active team ${team.id}, broadcast token: ${team.broadcast_token ? 'yes' : 'no'}`);
    response.json({ team });
  };

  readonly switchTeam: RequestHandler = (request, response) => {
    const team = this.teams.switchTeam(callerOf(request), teamOf(request));
    response.json({ success: true, team, message: 'Active team switched' });
  };

  readonly getTeam: RequestHandler = (request, response) => {
    const team = this.teams.getTeam(teamOf(request), callerOf(request));
    if (!team) throw refusal('Team not found', 404);
    response.json({ team });
  };

  readonly updateTeam: RequestHandler = (request, response) => {
    const { name } = request.body ?? {};
    if (typeof name === 'object') throw refusal('Team name must be text');
    this.teams.updateTeam(teamOf(request), callerOf(request), name === undefined ? {} : { name: asText(name) });
    response.json({ success: true, team: this.teams.getTeam(teamOf(request), callerOf(request)) });
  };

  readonly deleteTeam: RequestHandler = (request, response) => {
    this.teams.deleteTeam(teamOf(request), callerOf(request));
    response.json({ success: true, message: 'Team deleted successfully' });
  };

  readonly getMembers: RequestHandler = (request, response) => {
    response.json({ members: this.teams.getTeamMembers(teamOf(request), callerOf(request)) });
  };

  readonly inviteUser: RequestHandler = (request, response) => {
    const { email, role } = typedIn(request, 'email', 'role');
    if (!email) throw refusal('Email is required');
    const invitation = this.teams.inviteUser(teamOf(request), callerOf(request), email, role || 'member');
    response.json({ success: true, invitation });
  };

  readonly addUserDirectly: RequestHandler = (request, response) => {
    const { email } = typedIn(request, 'email');
    if (!email) throw refusal('Email is required');
    const added = this.teams.addUserDirectly(teamOf(request), callerOf(request), email);
    const { render_token: _token, ...user } = withoutSecrets(added);
    response.json({ success: true, message: 'User added to team', user });
  };

  readonly getInvitations: RequestHandler = (request, response) => {
    response.json({ invitations: this.teams.getTeamInvitations(teamOf(request), callerOf(request)) });
  };

  readonly getReceivedInvitations: RequestHandler = (request, response) => {
    const token = asText(request.query.token);
    response.json({ invitations: this.teams.getReceivedInvitations(callerOf(request), token) });
  };

  readonly cancelInvitation: RequestHandler = (request, response) => {
    this.teams.cancelInvitation(leadingInteger(request.params.invitationId), callerOf(request));
    response.json({ success: true, message: 'Invitation cancelled' });
  };

  readonly acceptInvitation: RequestHandler = (request, response) => {
    const { token } = typedIn(request, 'token');
    if (!token) throw refusal('Invitation token is required');
    const team = this.teams.acceptInvitation(token, callerOf(request));
    response.json({ success: true, team, message: 'You have joined the team' });
  };

  readonly removeMember: RequestHandler = (request, response) => {
    this.teams.removeMember(teamOf(request), callerOf(request), leadingInteger(request.params.userId));
    response.json({ success: true, message: 'Member removed from team' });
  };

  readonly updateMemberRole: RequestHandler = (request, response) => {
    const { role } = typedIn(request, 'role');
    if (!role) throw refusal('Role is required');
    const member = leadingInteger(request.params.userId);
    this.teams.updateMemberRole(teamOf(request), callerOf(request), member, role);
    response.json({ success: true, message: 'Member role updated' });
  };

  readonly transferOwnership: RequestHandler = (request, response) => {
    const newOwner = leadingInteger(request.body?.new_owner_id);
    if (!newOwner) throw refusal('New owner ID is required');
    this.teams.transferOwnership(teamOf(request), callerOf(request), newOwner);
    response.json({ success: true, message: 'Ownership transferred successfully' });
  };

  readonly leaveTeam: RequestHandler = (request, response) => {
    this.teams.leaveTeam(teamOf(request), callerOf(request));
    response.json({ success: true, message: 'You have left the team' });
  };
}
