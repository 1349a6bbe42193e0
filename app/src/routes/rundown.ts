import { isDesktopRuntime } from '../config/index.ts';
import { PlaylistController } from '../controllers/rundown/PlaylistController.ts';
import { inTurn } from '../utils/inTurn.ts';
import type { ServerContext } from './context.ts';
import { newsPaletteController } from './newsPalette.ts';

const LONG_RUNDOWN_BYTES = 1_000_000;

export function registerRundownRoutes(server: ServerContext): void {
  const { app, auth, hub, container } = server;
  const rundownService = container.resolve('playlistService');
  const rundowns = new PlaylistController(
    rundownService,
    auth,
    hub,
    container.resolve('projectService'),
    container.resolve('openRundownService'),
    newsPaletteController(server).publish,
  );
  const signedIn = auth.requireAuth();

  // Each answer has the whole rundown, and whoever brings many large ones would hold up everybody's graphics.
  app.use('/api/playlist', (request, _response, next) => {
    const isLong =
      !isDesktopRuntime() && request.user && rundownService.sizeOfWorking(request.user.id) > LONG_RUNDOWN_BYTES;
    if (isLong) inTurn(next);
    else next();
  });
  app.get('/api/playlist', signedIn, rundowns.get);
  app.post('/api/playlist/add', signedIn, rundowns.add);
  app.post('/api/playlist/reference-bucket', signedIn, rundowns.addReferenceBucket);
  app.post('/api/playlist/update', signedIn, rundowns.update);
  app.post('/api/playlist/delete', signedIn, rundowns.delete);
  app.post('/api/playlist/pool', signedIn, rundowns.pool);
  app.post('/api/playlist/couple', signedIn, rundowns.couple);
  app.post('/api/playlist/uncouple', signedIn, rundowns.uncouple);
  app.post('/api/playlist/bucket/duration', signedIn, rundowns.setBucketDuration);
  app.post('/api/playlist/bucket/meta', signedIn, rundowns.setBucketMeta);
  app.post('/api/playlist/reorder', signedIn, rundowns.reorder);
  app.post('/api/playlist/import', signedIn, rundowns.import);
  app.post('/api/playlist/duplicate', signedIn, rundowns.duplicate);
}
