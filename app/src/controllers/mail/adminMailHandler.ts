import type { Request, RequestHandler, Response } from 'express';
import { cleanProviderError } from '../../services/mail/entries.ts';
import { isRefusal, messageOf } from '../../utils/errors.ts';

const TAKEN = {
  'mail_accounts.email': 'A sender account with this email address already exists',
  'mail_templates.name': 'A mail template with this name already exists',
};

/** Answers whatever fails at the mail desk with `{ error }`: what is missing with 404, everything else with 400. */
export function adminMailHandler(handle: (request: Request, response: Response) => unknown): RequestHandler {
  return async (request, response) => {
    try {
      await handle(request, response);
    } catch (error) {
      if (response.headersSent) throw error;
      const taken = takenIn(messageOf(error));
      if (!taken && !isRefusal(error)) console.error('[Mail]', error instanceof Error ? error.stack : error);
      const told = taken ?? cleanProviderError(messageOf(error) || 'Mail operation failed');
      response.status(/not found/i.test(told) ? 404 : 400).json({ error: told });
    }
  };
}

/** What the database says only in its own words. */
function takenIn(message: string): string | undefined {
  const found = Object.entries(TAKEN).find(([column]) => message.includes(`UNIQUE constraint failed: ${column}`));
  return found?.[1];
}
