/*
 * Connects the addresses for registering, signing in and out, recovery and one's own profile with
 * one AuthController. Guards run from left to right before the handler, and one that answers the
 * request itself keeps it from the handler.
 */
import { AuthController } from '../controllers/AuthController.ts';
import { refuseOtherSites, requireOwnComputer } from '../middleware/AuthMiddleware.ts';
import type { ServerContext } from './context.ts';

export function registerAccountRoutes({ app, auth, container }: ServerContext): void {
  const account = new AuthController(container.resolve('authService'), container.resolve('userService'));
  // Registering has a second guard, requireOwnComputer, which signing in does without.
  app.post('/api/auth/register', refuseOtherSites, requireOwnComputer, account.register);
  app.post('/api/auth/login', refuseOtherSites, account.login);
  app.post('/api/auth/logout', refuseOtherSites, account.logout);
  app.get('/api/auth/me', auth.requireAuth(), account.me);
  // Has no guard, so the handler also runs for callers who are not signed in.
  app.get('/api/auth/kalvo-session', account.kalvoSession);
  app.post('/api/auth/change-password', auth.requireAuth(), account.changePassword);
  app.post('/api/auth/recovery-code', auth.requireAuth(), account.generateRecoveryCode);
  app.put('/api/user/profile', auth.requireAuth(), account.saveProfile);
  app.post('/api/auth/reset-password', refuseOtherSites, account.resetPasswordWithRecoveryCode);
  app.post('/api/auth/recovery-login', refuseOtherSites, account.recoveryLogin);
}
