/*
 * Sets up the scheduler's service on the shared database and binds four routes to its controller:
 * one reads the plan, two save or delete a block, one saves the fallback.
 */
import { SchedulerController } from '../controllers/scheduler/SchedulerController.ts';
import { SchedulerService } from '../services/scheduler/SchedulerService.ts';
import type { ServerContext } from './context.ts';

/** The desktop's own pages come with a session, its relay to the hosted service also with a render token. */
export function registerSchedulerRoutes({ app, auth, container, hub, io }: ServerContext): void {
  const db = container.resolve('database').getDb();
  const service = new SchedulerService(db);
  const reader = container.resolve('rundownReader');
  const scheduler = new SchedulerController(service, container.resolve('teamService'), hub, io, reader);
  // One check for reading and writing alike, so a render token may change the plan as a session
  // may.
  const requireSchedulerAuth = auth.requireAuthOrRenderToken;

  app.get('/api/playlist-scheduler', requireSchedulerAuth, scheduler.read);
  app.post('/api/playlist-scheduler/block', requireSchedulerAuth, scheduler.saveBlock);
  app.delete('/api/playlist-scheduler/block', requireSchedulerAuth, scheduler.deleteBlock);
  app.post('/api/playlist-scheduler/fallback', requireSchedulerAuth, scheduler.saveFallback);
}
