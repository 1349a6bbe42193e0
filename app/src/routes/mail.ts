import { inboxRoutes } from '../controllers/mail/inbox.ts';
import { senderRoutes } from '../controllers/mail/senders.ts';
import type { ServerContext } from './context.ts';

const ROOT = '/api/admin/mail';

/** The mail desk, for administrators. Its service is built with the first request that needs it. */
export function registerMailRoutes({ app, auth, container }: ServerContext): void {
  const mail = () => container.resolve('mailService');
  const inbox = inboxRoutes(mail);
  const senders = senderRoutes(mail);

  app.use(ROOT, auth.requireAuth(), auth.requireAdmin());

  app.get(`${ROOT}/overview`, inbox.overview);
  app.get(`${ROOT}/inbox`, inbox.list);
  app.get(`${ROOT}/inbox/:sourceType/:id`, inbox.thread);
  app.post(`${ROOT}/inbox/:sourceType/:id/read`, inbox.markRead);
  app.post(`${ROOT}/inbox/:sourceType/:id/reply`, inbox.reply);
  app.post(`${ROOT}/sync`, inbox.sync);

  app.get(`${ROOT}/accounts`, senders.list);
  app.post(`${ROOT}/accounts`, senders.create);
  app.put(`${ROOT}/accounts/:id`, senders.update);
  app.delete(`${ROOT}/accounts/:id`, senders.disable);
  app.post(`${ROOT}/accounts/:id/test`, senders.test);
}
