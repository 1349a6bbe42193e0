/*
 * Maps the team addresses to a single TeamController and decides for each who may call it: a
 * session, or for three of them a render token as well. Express takes the first route that fits,
 * so /api/teams/active and /api/teams/invitations have to stay above /api/teams/:teamId, which
 * would take "active" for an id.
 */
import { TeamController } from '../controllers/TeamController.ts';
import type { ServerContext } from './context.ts';

/** Literal paths stand before those with a parameter. */
export function registerTeamRoutes({ app, auth, container }: ServerContext): void {
  const teams = new TeamController(container.resolve('teamService'));
  const session = auth.requireAuth();
  // Handed over as it is, unlike requireAuth(), which is called to get its handler.
  const sessionOrToken = auth.requireAuthOrRenderToken;
  app.get('/api/teams', sessionOrToken, teams.getMyTeams);
  app.post('/api/teams', session, teams.createTeam);
  app.get('/api/teams/active', session, teams.getActiveTeam);
  app.post('/api/teams/switch/:teamId', session, teams.switchTeam);
  // With an invitation comes its token, which render pages and their addresses mustn't get.
  app.get('/api/teams/invitations', session, teams.getReceivedInvitations);
  app.get('/api/teams/:teamId', session, teams.getTeam);
  app.put('/api/teams/:teamId', session, teams.updateTeam);
  app.delete('/api/teams/:teamId', session, teams.deleteTeam);
  app.get('/api/teams/:teamId/members', sessionOrToken, teams.getMembers);
  app.post('/api/teams/:teamId/members/invite', session, teams.inviteUser);
  app.post('/api/teams/:teamId/members/add', session, teams.addUserDirectly);
  app.delete('/api/teams/:teamId/members/:userId', session, teams.removeMember);
  app.put('/api/teams/:teamId/members/:userId/role', session, teams.updateMemberRole);
  app.post('/api/teams/:teamId/transfer-ownership', session, teams.transferOwnership);
  app.post('/api/teams/:teamId/leave', session, teams.leaveTeam);
  app.get('/api/teams/:teamId/invitations', session, teams.getInvitations);
  // The :teamId routes above do not catch this: DELETE /api/teams/:teamId fits a single segment
  // only, and this path has two.
  app.delete('/api/teams/invitations/:invitationId', session, teams.cancelInvitation);
  app.post('/api/teams/invitations/accept', sessionOrToken, teams.acceptInvitation);
}
