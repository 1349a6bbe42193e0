/*
 * Connects the administrators' addresses with their handlers. Every route here takes the same pair
 * of guards, so a new one needs them too.
 */
import { AdminController } from '../controllers/AdminController.ts';
import { AuthController } from '../controllers/AuthController.ts';
import type { ServerContext } from './context.ts';

/** Accounts, contact messages and teams, for administrators. */
export function registerAdministration({ app, auth, container }: ServerContext): void {
  const admin = new AdminController(
    container.resolve('userService'),
    container.resolve('teamService'),
    container.resolve('contactService'),
  );
  // Making a recovery code for another user is a handler of AuthController, hence the second
  // controller.
  const accounts = new AuthController(container.resolve('authService'), container.resolve('userService'));
  // Express runs the array in order: signing in is checked before the administrator's role.
  const guards = [auth.requireAuth(), auth.requireAdmin()];
  app.get('/api/admin/users', guards, admin.getUsers);
  app.delete('/api/admin/users/:id', guards, admin.deleteUser);
  app.post('/api/admin/users/:id/recovery-code', guards, accounts.generateRecoveryCodeForUser);
  app.get('/api/admin/contacts', guards, admin.getContacts);
  app.post('/api/admin/contacts/:id/read', guards, admin.markContactAsRead);
  app.get('/api/admin/teams', guards, admin.getTeams);
  app.get('/api/admin/teams/:teamId/members', guards, admin.getTeamMembers);
}
