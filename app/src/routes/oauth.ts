/*
 * Registers sign-in through Google, Apple and Facebook, the page and request for linking an
 * account, and the calls that list or unlink providers. One `AccountLinking` serves both the
 * controller and the linking routes.
 */
import { AccountLinking } from '../controllers/AccountLinking.ts';
import { OAuthController } from '../controllers/OAuthController.ts';
import { refuseOtherSites } from '../middleware/AuthMiddleware.ts';
import { neverStored } from '../middleware/withHeaders.ts';
import type { ServerContext } from './context.ts';
import { neverFramedElsewhere } from './operatorPages.ts';
import { page, websiteOnly } from './website.ts';

export function registerOAuthRoutes({ app, auth, container }: ServerContext): void {
  const accounts = container.resolve('passportAuthService');
  const authService = container.resolve('authService');
  const linking = new AccountLinking(accounts, authService);
  const oauth = new OAuthController(container.resolve('passportConfig'), accounts, authService, linking);
  app.get('/api/auth/google', oauth.start('google'));
  app.get('/api/auth/google/callback', oauth.callback('google'));
  app.get('/api/auth/apple', oauth.start('apple'));
  // Apple posts its answer as a form when a name or address is requested, so this callback takes
  // POST where the others take GET.
  app.post('/api/auth/apple/callback', oauth.callback('apple'));
  app.get('/api/auth/facebook', oauth.start('facebook'));
  app.get('/api/auth/facebook/callback', oauth.callback('facebook'));
  // `requireWaiting` stands directly before the page, so `linking.question` is reached only by
  // requests it let through.
  app.get(
    '/login/link',
    websiteOnly,
    neverFramedElsewhere,
    neverStored,
    linking.requireWaiting,
    page('linkAccount', linking.question),
  );
  app.post('/api/auth/link', refuseOtherSites, linking.link);
  // Open without a session, unlike the two provider routes below.
  app.get('/api/auth/config', oauth.getConfig);
  app.get('/api/auth/providers', auth.requireAuth(), oauth.getProviders);
  app.post('/api/auth/providers/unlink', auth.requireAuth(), oauth.unlink);
}
