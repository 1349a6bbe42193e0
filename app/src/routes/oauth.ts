import { OAuthController } from '../controllers/OAuthController.ts';
import type { ServerContext } from './context.ts';

export function registerOAuthRoutes({ app, auth, container }: ServerContext): void {
  const oauth = new OAuthController(
    container.resolve('passportConfig'),
    container.resolve('passportAuthService'),
    container.resolve('authService'),
  );
  app.get('/api/auth/google', oauth.start('google'));
  app.get('/api/auth/google/callback', oauth.callback('google'));
  app.get('/api/auth/apple', oauth.start('apple'));
  app.post('/api/auth/apple/callback', oauth.callback('apple'));
  app.get('/api/auth/facebook', oauth.start('facebook'));
  app.get('/api/auth/facebook/callback', oauth.callback('facebook'));
  app.get('/api/auth/config', oauth.getConfig);
  app.get('/api/auth/providers', auth.requireAuth(), oauth.getProviders);
  app.post('/api/auth/providers/unlink', auth.requireAuth(), oauth.unlink);
}
