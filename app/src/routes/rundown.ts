/*
 * Binds the working rundown's addresses to one `PlaylistController`: a GET reads it, and each
 * change is a POST of its own. A request passes `accountsInTurn` first, then the session check,
 * then the controller's handler.
 */
import { PlaylistController } from '../controllers/rundown/PlaylistController.ts';
import { accountsInTurn } from '../middleware/accountsInTurn.ts';
import type { ServerContext } from './context.ts';
import { newsPaletteController } from './newsPalette.ts';

export function registerRundownRoutes(server: ServerContext): void {
  const { app, auth, hub, container } = server;
  const rundowns = new PlaylistController(
    container.resolve('playlistService'),
    auth,
    hub,
    container.resolve('projectService'),
    container.resolve('openRundownService'),
    newsPaletteController(server).publish,
    container.resolve('rundownReader'),
  );
  const signedIn = auth.requireAuth();

  // Each answer has a whole rundown.
  app.use(['/api/playlist', '/api/playlist-by-token', '/api/torvaconnect'], accountsInTurn);
  // Express runs handlers in the order of their registration, so these routes must stay below
  // `accountsInTurn`. The handlers are passed without their object, so they have to keep their own
  // `this`. The prefix above covers '/api/playlist/add' too, but not '/api/playlist-by-token',
  // which is therefore listed separately.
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
