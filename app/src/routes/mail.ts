/*
 * Registers the administrators' mail addresses and the public pair for unsubscribing. The handlers
 * come in groups from builder functions, four of which share one function for reaching the mail
 * service. Everything under the root passes a sign-in check and then an administrator check,
 * mounted once before the routes, and the Microsoft addresses pass a further guard.
 */
import { broadcastRoutes } from '../controllers/mail/broadcasts.ts';
import { inboxRoutes } from '../controllers/mail/inbox.ts';
import { microsoftRoutes } from '../controllers/mail/microsoft.ts';
import { senderRoutes } from '../controllers/mail/senders.ts';
import { unsubscribeRoutes } from '../controllers/mail/unsubscribe.ts';
import { Unsubscribing } from '../services/mail/broadcasts/Unsubscribing.ts';
import type { ServerContext } from './context.ts';

const ROOT = '/api/admin/mail';

/**
 * The mail desk, for administrators, and the way out of its broadcasts, for everybody. Its service is built with the
 * first request that needs it.
 */
export function registerMailRoutes({ app, auth, container }: ServerContext): void {
  // Handed on as a function, because resolving the service here would build it during
  // registration.
  const mail = () => container.resolve('mailService');
  const inbox = inboxRoutes(mail);
  const senders = senderRoutes(mail);
  const broadcasts = broadcastRoutes(mail);
  const microsoft = microsoftRoutes(mail);
  // Is given the database alone, so leaving a broadcast does not go through `mailService`.
  const unsubscribe = unsubscribeRoutes(() => new Unsubscribing(container.resolve('database').getDb()));

  // Both addresses lie outside ROOT, so the administrator check does not touch them and readers
  // without an account can get here.
  app.get('/mail/unsubscribe', unsubscribe.ask);
  app.post('/mail/unsubscribe', unsubscribe.leave);

  // Has to stand above the routes it covers: one registered before it under ROOT would be answered
  // without either check.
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

  // A request for /microsoft/callback passes requireAuth, requireAdmin and then this guard, so the
  // browser that comes back must still carry an administrator's session.
  app.use(`${ROOT}/microsoft`, microsoft.guard);
  app.post(`${ROOT}/microsoft/connect`, microsoft.connect);
  app.get(`${ROOT}/microsoft/callback`, microsoft.callback);

  app.get(`${ROOT}/templates`, broadcasts.listTemplates);
  app.post(`${ROOT}/templates`, broadcasts.createTemplate);
  app.put(`${ROOT}/templates/:id`, broadcasts.updateTemplate);
  app.delete(`${ROOT}/templates/:id`, broadcasts.deleteTemplate);

  app.get(`${ROOT}/audiences`, broadcasts.audiences);
  app.get(`${ROOT}/campaigns`, broadcasts.list);
  app.post(`${ROOT}/campaigns/send`, broadcasts.send);
  app.get(`${ROOT}/campaigns/:id`, broadcasts.campaign);
  app.post(`${ROOT}/campaigns/:id/resume`, broadcasts.resume);
}
