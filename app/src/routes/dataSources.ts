/*
 * Connects the addresses for API sources with one controller, and asks for a sign-in on each of
 * them.
 */
import { ApiSourceController } from '../controllers/dataSources/ApiSourceController.ts';
import type { ServerContext } from './context.ts';

export function registerDataSourceRoutes({ app, auth, container }: ServerContext): void {
  const sources = new ApiSourceController(container.resolve('apiSourceService'));
  const signedIn = auth.requireAuth();

  // The handlers are handed over without their object, so they can't count on being called with
  // sources as their this.
  app.get('/api/api-sources', signedIn, sources.list);
  app.post('/api/api-sources', signedIn, sources.create);
  app.put('/api/api-sources/:id', signedIn, sources.update);
  app.put('/api/api-sources/:id/config', signedIn, sources.updateConfig);
  app.delete('/api/api-sources/:id', signedIn, sources.delete);
  app.get('/api/api-sources/:id/test', signedIn, sources.test);
  app.get('/api/api-sources/:id/data', signedIn, sources.fetchData);
}
