import type { Request, RequestHandler } from 'express';
import type { TeamService } from '../services/TeamService.ts';
import { withoutSecrets } from '../services/UserService.ts';
import { refusal } from '../utils/errors.ts';
import { asText, leadingInteger } from '../utils/looseValues.ts';
import { typedIn } from './answers.ts';

const teamOf = (request: Request) => leadingInteger(request.params.teamId);

/** Teams over HTTP; every route stands behind a guard that knows the caller. */
export class TeamController {
  constructor(private readonly teams: TeamService) {}

  readonly getMyTeams: RequestHandler = (request, response) => {
    response.json({ teams: this.teams.getUserTeams(request.user!.id) });
  };

  readonly createTeam: RequestHandler = (request, response) => {
    const { name } = typedIn(request, 'name');
    if (!name) throw refusal('Team name is required');
    response.json({ success: true, team: this.teams.createTeam(request.user!.id, name) });
  };

  readonly getActiveTeam: RequestHandler = (request, response) => {
    const userId = request.user!.id;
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
    const team = this.teams.switchTeam(request.user!.id, teamOf(request));
    response.json({ success: true, team, message: 'Active team switched' });
  };

  readonly getTeam: RequestHandler = (request, response) => {
    const team = this.teams.getTeam(teamOf(request), request.user!.id);
    if (!team) throw refusal('Team not found', 404);
    response.json({ team });
  };

  readonly updateTeam: RequestHandler = (request, response) => {
    const { name } = request.body ?? {};
    if (typeof name === 'object') throw refusal('Team name must be text');
    this.teams.updateTeam(teamOf(request), request.user!.id, name === undefined ? {} : { name: asText(name) });
    response.json({ success: true, team: this.teams.getTeam(teamOf(request), request.user!.id) });
  };

  readonly deleteTeam: RequestHandler = (request, response) => {
    this.teams.deleteTeam(teamOf(request), request.user!.id);
    response.json({ success: true, message: 'Team deleted successfully' });
  };

  readonly getMembers: RequestHandler = (request, response) => {
    response.json({ members: this.teams.getTeamMembers(teamOf(request), request.user!.id) });
  };

  readonly inviteUser: RequestHandler = (request, response) => {
    const { email, role } = typedIn(request, 'email', 'role');
    if (!email) throw refusal('Email is required');
    const invitation = this.teams.inviteUser(teamOf(request), request.user!.id, email, role || 'member');
    response.json({ success: true, invitation });
  };

  readonly addUserDirectly: RequestHandler = (request, response) => {
    const { email } = typedIn(request, 'email');
    if (!email) throw refusal('Email is required');
    const added = this.teams.addUserDirectly(teamOf(request), request.user!.id, email);
    const { render_token: _token, ...user } = withoutSecrets(added);
    response.json({ success: true, message: 'User added to team', user });
  };

  readonly getInvitations: RequestHandler = (request, response) => {
    response.json({ invitations: this.teams.getTeamInvitations(teamOf(request), request.user!.id) });
  };

  readonly getReceivedInvitations: RequestHandler = (request, response) => {
    const token = asText(request.query.token);
    response.json({ invitations: this.teams.getReceivedInvitations(request.user!.id, token) });
  };

  readonly cancelInvitation: RequestHandler = (request, response) => {
    this.teams.cancelInvitation(leadingInteger(request.params.invitationId), request.user!.id);
    response.json({ success: true, message: 'Invitation cancelled' });
  };

  readonly acceptInvitation: RequestHandler = (request, response) => {
    const { token } = typedIn(request, 'token');
    if (!token) throw refusal('Invitation token is required');
    const team = this.teams.acceptInvitation(token, request.user!.id);
    response.json({ success: true, team, message: 'You have joined the team' });
  };

  readonly removeMember: RequestHandler = (request, response) => {
    this.teams.removeMember(teamOf(request), request.user!.id, leadingInteger(request.params.userId));
    response.json({ success: true, message: 'Member removed from team' });
  };

  readonly updateMemberRole: RequestHandler = (request, response) => {
    const { role } = typedIn(request, 'role');
    if (!role) throw refusal('Role is required');
    const member = leadingInteger(request.params.userId);
    this.teams.updateMemberRole(teamOf(request), request.user!.id, member, role);
    response.json({ success: true, message: 'Member role updated' });
  };

  readonly transferOwnership: RequestHandler = (request, response) => {
    const newOwner = leadingInteger(request.body?.new_owner_id);
    if (!newOwner) throw refusal('New owner ID is required');
    this.teams.transferOwnership(teamOf(request), request.user!.id, newOwner);
    response.json({ success: true, message: 'Ownership transferred successfully' });
  };

  readonly leaveTeam: RequestHandler = (request, response) => {
    this.teams.leaveTeam(teamOf(request), request.user!.id);
    response.json({ success: true, message: 'You have left the team' });
  };
}
