/*
 * Connects the bucket addresses with one controller, behind a single sign-in check for the whole
 * prefix.
 */
import { BucketController } from '../controllers/BucketController.ts';
import type { ServerContext } from './context.ts';

export function registerBuckets({ app, auth, container }: ServerContext): void {
  const buckets = new BucketController(container.resolve('bucketService'), auth);
  // Must stand before the routes: Express runs handlers in the order in which they were added.
  app.use('/api/buckets', auth.requireAuth());
  app.get('/api/buckets', buckets.list);
  app.post('/api/buckets', buckets.create);
  app.post('/api/buckets/reorder', buckets.reorder);
  app.put('/api/buckets/:id', buckets.update);
  app.delete('/api/buckets/:id', buckets.delete);
  app.post('/api/buckets/:id/templates', buckets.assign);
  app.delete('/api/buckets/:id/templates/:templateName', buckets.remove);
}
