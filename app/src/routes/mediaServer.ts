/*
 * Registers the media server's addresses with two kinds of caller kept apart by path. A desktop
 * check is mounted on the whole prefix first; after it, the sharing routes ask for a session,
 * while everything below /pool asks for the pool token. One controller is shared by all the route
 * groups, the catalogue included.
 */
import { MediaServerController } from '../controllers/mediaServer/MediaServerController.ts';
import { poolFileRoutes } from '../controllers/mediaServer/poolFiles.ts';
import { poolStreamRoutes } from '../controllers/mediaServer/poolStream.ts';
import { poolUploadRoutes } from '../controllers/mediaServer/poolUploads.ts';
import { sharingRoutes } from '../controllers/mediaServer/sharing.ts';
import { requireDesktopMediaConnections } from '../middleware/AuthMiddleware.ts';
import { mediaUpload } from '../middleware/uploads.ts';
import type { ServerContext } from './context.ts';
import { registerCatalogRoutes } from './mediaCatalog.ts';

const ROOT = '/api/media-server';

/** The pool that this desktop shares: its operator's routes have a session, those of other desktops the pool's key. */
export function registerMediaServerRoutes(server: ServerContext): void {
  const { app, auth, container, hub } = server;
  const mediaServer = new MediaServerController(
    container.resolve('mediaServerHostService'),
    hub,
    container.resolve('mediaCatalogService'),
  );
  const sharing = sharingRoutes(mediaServer, container.resolve('mediaSources'));
  // Also covers the catalogue, whose addresses lie under the same prefix and are registered last.
  app.use(ROOT, requireDesktopMediaConnections);
  // The session check is named on each route, since mounting it on ROOT would demand a session
  // from pool callers too.
  app.get(`${ROOT}/status`, auth.requireAuth(), sharing.status);
  app.post(`${ROOT}/start`, auth.requireAuth(), sharing.start);
  app.post(`${ROOT}/stop`, auth.requireAuth(), sharing.stop);
  app.post(`${ROOT}/pool-path`, auth.requireAuth(), sharing.setPoolPath);
  app.post(`${ROOT}/rotate-token`, auth.requireAuth(), sharing.rotateToken);

  const { uploadPoolMedia } = poolUploadRoutes(mediaServer);
  const { listPoolMedia, deletePoolMedia, createPoolFolder } = poolFileRoutes(mediaServer);
  const { streamPoolMedia } = poolStreamRoutes(mediaServer);
  // Express matches a mount by whole path segments, so /pool/list is covered and /pool-path above
  // is not.
  app.use(`${ROOT}/pool`, mediaServer.requirePoolToken);
  // The token check has run by now, so a request that it turns away never gets to `mediaUpload`.
  app.post(`${ROOT}/pool/upload`, mediaUpload, uploadPoolMedia);
  app.post(`${ROOT}/pool/folders`, createPoolFolder);
  app.delete(`${ROOT}/pool/media`, deletePoolMedia);
  app.get(`${ROOT}/pool/list`, listPoolMedia);
  app.get(`${ROOT}/pool/stream`, streamPoolMedia);

  registerCatalogRoutes(server, mediaServer);
}
