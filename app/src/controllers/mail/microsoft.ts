/*
 * Sends an administrator's browser to Microsoft and takes it back. `connect` stores the pending
 * connection in the session and redirects; `callback` accepts a return whose state matches it,
 * removes it, and lets the mail service finish. Whatever comes of that, `leadBack` puts one of
 * four outcomes into the admin page's address.
 */
import { promisify } from 'node:util';
import type { Request, RequestHandler, Response } from 'express';
import { withHeaders } from '../../middleware/withHeaders.ts';
import type { MailService } from '../../services/mail/MailService.ts';
import type { MicrosoftMailPending } from '../../services/mail/microsoft/MicrosoftMailOAuth.ts';
import { bodyOf } from '../answers.ts';
import { adminMailHandler } from './adminMailHandler.ts';

/**
 * Merges the field into the session type of express-session, so that both routes can use it
 * without casts.
 */
declare module 'express-session' {
  interface SessionData {
    microsoftMail: MicrosoftMailPending;
  }
}

/** The way of an administrator's browser to Microsoft and back. */
export const microsoftRoutes = (mail: () => MailService) => ({
  /** Their addresses hold what could be used to sign in. */
  guard: withHeaders({ 'Cache-Control': 'no-store', 'Referrer-Policy': 'no-referrer' }),

  connect: adminMailHandler(async (request, response) => {
    // A request without an Origin header fails this too, since `undefined` equals no origin.
    const isOwnPage = request.get('Origin') === mail().microsoft.redirect.origin;
    if (request.isAppDomain || !isOwnPage) return response.sendStatus(403);
    const { url, pending } = mail().beginMicrosoft(bodyOf(request).email, request.user!.id);
    request.session.microsoftMail = pending;
    await saveSession(request);
    response.redirect(303, url);
  }),

  callback: (async (request, response) => {
    if (request.isAppDomain) return void response.sendStatus(404);
    const pending = request.session.microsoftMail;
    // A wrong state leaves the pending connection alone, so a forged return can't spoil the real
    // one.
    if (!pending || pending.state !== request.query.state) return leadBack(response, 'invalid');
    try {
      // Removed and saved before connecting, so a state works once, even if connecting then fails.
      delete request.session.microsoftMail;
      await saveSession(request);
      await mail().connectMicrosoft(pending, request.query, request.user!.id);
      leadBack(response, 'connected');
    } catch (error) {
      // The name alone is logged, as the message could hold secrets.
      const kind = error instanceof Error ? error.name : typeof error;
      console.warn(`[Mail] Microsoft mail connection did not complete: ${kind}`);
      leadBack(response, request.query.error === 'access_denied' ? 'cancelled' : 'failed');
    }
  }) satisfies RequestHandler,
});

/** The browser could be back before the session is stored. */
const saveSession = ({ session }: Request) => promisify(session.save.bind(session))();

const leadBack = (response: Response, outcome: 'connected' | 'invalid' | 'cancelled' | 'failed') =>
  response.redirect(`/admin?outlook=${outcome}#senders`);
