/*
 * Binds the addresses for rundowns kept as files, and for the one that is open, to two
 * controllers. Both get the same `openRundowns` service, so saving, deleting and opening work on
 * the same knowledge of what is open. Each route checks the session before its controller runs.
 */
import { OpenRundownController } from '../controllers/rundown/OpenRundownController.ts';
import { SavedRundownController } from '../controllers/rundown/SavedRundownController.ts';
import { NewsSuitePackageService } from '../services/rundown/NewsSuitePackageService.ts';
import type { ServerContext } from './context.ts';
import { newsPaletteController } from './newsPalette.ts';

export function registerSavedRundownRoutes(server: ServerContext): void {
  const { app, auth, container, hub } = server;
  const openRundowns = container.resolve('openRundownService');
  const palettes = new NewsSuitePackageService(container.resolve('database').getDb());
  const saved = new SavedRundownController(container.resolve('projectService'), palettes, openRundowns, auth, hub);
  const working = container.resolve('playlistService');
  // Besides the open rundown this one gets the working playlist and the function that publishes
  // the palettes; `saved` gets neither.
  const open = new OpenRundownController(openRundowns, working, auth, hub, newsPaletteController(server).publish);
  const signedIn = auth.requireAuth();

  app.post('/api/playlist/save', signedIn, saved.save);
  app.get('/api/playlist/files', signedIn, saved.list);
  app.get('/api/playlist/load', signedIn, saved.load);
  app.post('/api/playlist/delete-file', signedIn, saved.delete);
  app.post('/api/playlist/delete-empty-file', signedIn, saved.deleteEmpty);

  app.get('/api/playlist/open', signedIn, open.get);
  app.post('/api/playlist/open', signedIn, open.open);
  app.post('/api/playlist/save-as', signedIn, open.saveAs);
}
