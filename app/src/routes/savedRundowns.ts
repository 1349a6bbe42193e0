import { SavedRundownController } from '../controllers/rundown/SavedRundownController.ts';
import { NewsSuitePackageService } from '../services/rundown/NewsSuitePackageService.ts';
import type { ServerContext } from './context.ts';

export function registerSavedRundownRoutes({ app, auth, container }: ServerContext): void {
  const palettes = new NewsSuitePackageService(container.resolve('database').getDb());
  const saved = new SavedRundownController(container.resolve('projectService'), palettes, auth);
  const signedIn = auth.requireAuth();

  app.post('/api/playlist/save', signedIn, saved.save);
  app.get('/api/playlist/files', signedIn, saved.list);
  app.get('/api/playlist/load', signedIn, saved.load);
  app.post('/api/playlist/delete-file', signedIn, saved.delete);
  app.post('/api/playlist/delete-empty-file', signedIn, saved.deleteEmpty);
}
