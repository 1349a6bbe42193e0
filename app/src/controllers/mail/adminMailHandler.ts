import { cleanProviderError } from '../../services/mail/entries.ts';
import { isRefusal, messageOf } from '../../utils/errors.ts';
import { type Handler, type Told, telling } from '../answers.ts';

const TAKEN = {
  'mail_accounts.email': 'A sender account with this email address already exists',
  'mail_templates.name': 'A mail template with this name already exists',
};

/** Answers whatever fails at the mail desk with `{ error }`: what is missing with 404, everything else with 400. */
export const adminMailHandler = (handle: Handler) => telling({ tell, log }, handle);

function tell(error: unknown): Told {
  const told = takenIn(messageOf(error)) ?? cleanProviderError(messageOf(error) || 'Mail operation failed');
  return { status: /not found/i.test(told) ? 404 : 400, body: { error: told } };
}

/** Of an error that a provider's answer hangs on, the stack alone. */
function log(error: unknown): void {
  if (takenIn(messageOf(error)) || isRefusal(error)) return;
  console.error('[Mail]', error instanceof Error ? error.stack : error);
}

/** What the database says only in its own words. */
function takenIn(message: string): string | undefined {
  const found = Object.entries(TAKEN).find(([column]) => message.includes(`UNIQUE constraint failed: ${column}`));
  return found?.[1];
}
