import type { MediaServerController } from '../controllers/mediaServer/MediaServerController.ts';
import { refusal } from '../utils/errors.ts';
import type { ServerContext } from './context.ts';

const ROOT = '/api/media-server/catalog';

/** The files of every source in one list. */
export function registerCatalogRoutes({ app, auth }: ServerContext, { mediaCatalogService }: MediaServerController) {
  app.use(ROOT, auth.requireAuth(), (_request, _response, next) => {
    if (mediaCatalogService) next();
    else throw refusal('Media catalog is unavailable', 503);
  });
}
