/*
 * Puts the media catalogue's addresses behind one session check and binds them to handlers that
 * share the media server controller of the caller.
 */
import { catalogRoutes } from '../controllers/mediaServer/catalog.ts';
import type { MediaServerController } from '../controllers/mediaServer/MediaServerController.ts';
import type { ServerContext } from './context.ts';

const ROOT = '/api/media-server/catalog';

/** The files of every source in one list. */
export function registerCatalogRoutes({ app, auth, container }: ServerContext, mediaServer: MediaServerController) {
  const catalog = catalogRoutes(mediaServer, container.resolve('mediaCatalogService'));
  // Covers ROOT itself and everything below it, thumbnails included, so the routes name only their
  // handlers. It must stay above them.
  app.use(ROOT, auth.requireAuth());
  app.get(ROOT, catalog.catalog);
  app.get(`${ROOT}/stats`, catalog.catalogStats);
  app.post(`${ROOT}/sync`, catalog.syncCatalog);
  app.post(`${ROOT}/connection-sync`, catalog.syncConnectionCatalog);
  app.get(`${ROOT}/:id/thumbnail`, catalog.catalogThumbnail);
  app.patch(`${ROOT}/:id`, catalog.updateCatalogItem);
}
