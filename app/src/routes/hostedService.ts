import type { Request, RequestHandler } from 'express';
import type { HostedRequests } from '../desktop/hosted/hostedRequests.ts';
import { isDesktopOperator } from '../middleware/localOperator.ts';
import { refusal } from '../utils/errors.ts';
import type { ServerContext } from './context.ts';

const HERE = '/api/hosted';

/**
 * Teams with their outputs, schedule and chat are on the hosted service, and pages ask for them at these addresses. The
 * server of a desktop passes on what its operator asks, as the desktop's window does; the hosted service itself has its
 * own routes.
 */
export function registerHostedService({ app, auth, container }: ServerContext): void {
  const answer: RequestHandler = async (request, response, next) => {
    const path = request.url.replace(HERE, '/api');
    if (!container.has('hostedRequests')) {
      request.url = path;
      next();
      return;
    }
    if (!isDesktopOperator(request.user, container.resolve('userRepository')))
      throw refusal('Teams, schedule and chat are there for whoever is signed in on this desktop', 403);
    const result = await ask(container.resolve('hostedRequests'), path, request);
    if (result.success) response.json('data' in result ? result.data : result);
    else response.status(result.statusCode || 502).json({ error: result.error });
  };
  const signedIn = auth.requireAuth();
  app.get(`${HERE}/*path`, signedIn, answer);
  app.post(`${HERE}/*path`, signedIn, answer);
  app.delete(`${HERE}/*path`, signedIn, answer);
}

function ask(hosted: HostedRequests, path: string, { method, body }: Request) {
  if (path === '/api/team-broadcast') return hosted.findTeam();
  if (path === '/api/update') return hosted.updateTeam(body);
  if (path === '/api/stage-timer/update') return hosted.updateTeamStage(body);
  if (path === '/api/settings/render-background') return hosted.background({ method, body });
  const passOn = path.startsWith('/api/playlist-scheduler') ? hosted.schedule : hosted.chat;
  return passOn({ method, path, body });
}
