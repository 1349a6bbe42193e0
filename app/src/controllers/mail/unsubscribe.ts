import type { Request, RequestHandler, Response } from 'express';
import type { Unsubscribing } from '../../services/mail/broadcasts/Unsubscribing.ts';
import { isRefusal, messageOf } from '../../utils/errors.ts';
import { asText } from '../../utils/looseValues.ts';
import { bodyOf } from '../answers.ts';

/** The pages by which readers leave the broadcasts, also while the mail desk itself can't be opened. */
export const unsubscribeRoutes = (readers: () => Unsubscribing) => ({
  /** Changes nothing: mail programs open links as well, to look for harm. */
  ask: ((request, response) => {
    try {
      const { email, campaignName } = readers().getUnsubscribe(tokenIn(request));
      show(response, 'ask', { address: maskMailAddress(email), campaignName, token: tokenIn(request) });
    } catch (error) {
      if (!isRefusal(error)) console.error('[Mail]', error);
      show(response.status(404), 'unavailable');
    }
  }) satisfies RequestHandler,

  /** Also the request of a mail provider whose reader presses its own key. */
  leave: ((request, response) => {
    const wantsJson = request.accepts(['html', 'json']) === 'json';
    try {
      const { email } = readers().unsubscribe(tokenIn(request));
      if (wantsJson) response.json({ success: true });
      else show(response, 'done', { address: maskMailAddress(email) });
    } catch (error) {
      if (!isRefusal(error)) throw error;
      response.status(404);
      if (wantsJson) response.json({ error: messageOf(error) });
      else show(response, 'unavailable');
    }
  }) satisfies RequestHandler,
});

const tokenIn = (request: Request): string => asText(request.query.token) || asText(bodyOf(request).token);

const show = (response: Response, state: 'ask' | 'done' | 'unavailable', more: object = {}) =>
  response.render('unsubscribe', { state, ...more });

/** An address that its owner recognises, and nobody else can read. */
function maskMailAddress(address: string): string {
  const [name = '', domain] = address.split('@');
  return domain ? `${name.slice(0, 2)}${'•'.repeat(Math.max(2, name.length - 2))}@${domain}` : 'this address';
}
