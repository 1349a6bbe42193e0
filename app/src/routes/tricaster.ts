import { connectionRoutes } from '../controllers/tricaster/connections.ts';
import { connectionTestRoutes } from '../controllers/tricaster/connectionTest.ts';
import { switcherRoutes } from '../controllers/tricaster/switchers.ts';
import { TricasterConnectionController } from '../controllers/tricaster/TricasterConnectionController.ts';
import { requireDesktopMediaConnections } from '../middleware/AuthMiddleware.ts';
import type { ServerContext } from './context.ts';

const ROOT = '/api/tricaster-connections';

/** Media sources and switchers. Fixed paths stand before those that begin with a source's id. */
export function registerTricasterRoutes({ app, auth, container }: ServerContext): void {
  const sources = new TricasterConnectionController(
    container.resolve('tricasterConnectionService'),
    container.resolve('switcherControlService'),
  );
  const connections = connectionRoutes(sources);
  const { test } = connectionTestRoutes(sources);
  const { switcherCapabilities, routeSwitcherInput } = switcherRoutes(sources);
  app.use(ROOT, requireDesktopMediaConnections, auth.requireAuth());

  app.get(ROOT, connections.list);
  app.post(ROOT, connections.create);
  app.put(`${ROOT}/:id`, connections.update);
  app.delete(`${ROOT}/:id`, connections.delete);
  app.get(`${ROOT}/:id/test`, test);
  app.get(`${ROOT}/:id/switcher-capabilities`, switcherCapabilities);
  app.post(`${ROOT}/:id/switcher-route`, routeSwitcherInput);
}
