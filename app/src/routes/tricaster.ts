import { connectionRoutes } from '../controllers/tricaster/connections.ts';
import { TricasterConnectionController } from '../controllers/tricaster/TricasterConnectionController.ts';
import { requireDesktopMediaConnections } from '../middleware/AuthMiddleware.ts';
import type { ServerContext } from './context.ts';

const ROOT = '/api/tricaster-connections';

/** Media sources and switchers. Fixed paths stand before those that begin with a source's id. */
export function registerTricasterRoutes({ app, auth, container }: ServerContext): void {
  const sources = new TricasterConnectionController(container.resolve('tricasterConnectionService'));
  const connections = connectionRoutes(sources);
  app.use(ROOT, requireDesktopMediaConnections, auth.requireAuth());

  app.get(ROOT, connections.list);
  app.post(ROOT, connections.create);
  app.put(`${ROOT}/:id`, connections.update);
  app.delete(`${ROOT}/:id`, connections.delete);
}
