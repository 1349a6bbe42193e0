import { recordOf } from '../utils/looseValues.ts';
import type { DesktopSession } from './desktopSession.ts';
import { extractSessionCookie } from './hosted/cookies.ts';
import type { HostedService } from './hosted/hostedService.ts';
import type { JsonAnswer } from './hosted/jsonClient.ts';
import type { OwnServiceReady } from './ownService/messages.ts';

/**
 * Gives the signed-in account a new password, and its new session: all others end with the old password. Nobody may
 * know that one any more (the first account's was shown once), so a recovery code takes its place, which the account may
 * ask for itself.
 */
export async function setNewPassword(
  hosted: HostedService,
  session: DesktopSession,
  password: string,
): Promise<string> {
  const operator = await operatorOfOwnService(hosted, session);
  const { Cookie, code } = await askForCode(hosted, [session.remote_cookie, operator?.sessionCookie ?? '']);
  const body = { email: session.email, recovery_code: code, new_password: password, confirm_password: password };
  const reset = await hosted.request('/api/auth/reset-password', { method: 'POST', headers: { Cookie }, body });
  succeeded(reset);
  const renewed = extractSessionCookie(reset.headers['set-cookie']);
  if (operator) operator.sessionCookie = renewed;
  return renewed;
}

async function operatorOfOwnService(
  { own }: HostedService,
  { user_id }: DesktopSession,
): Promise<OwnServiceReady['operator'] | null> {
  const operator = own && (await own.ready()).operator;
  return operator?.user.id === user_id ? operator : null;
}

/** A session lasts for a week, a desktop stays signed in: the first one that still counts will do. */
async function askForCode({ request }: HostedService, sessions: string[]): Promise<{ Cookie: string; code: unknown }> {
  for (const Cookie of sessions.filter(Boolean)) {
    const answer = await request('/api/auth/recovery-code', { method: 'POST', headers: { Cookie } });
    if (answer.statusCode !== 401) return { Cookie, code: succeeded(answer).recovery_code };
  }
  throw new Error('Sign in again first: this computer has no session any more.');
}

function succeeded({ statusCode, data }: JsonAnswer): Record<string, unknown> {
  const answer = recordOf(data);
  if (statusCode !== 200) throw new Error(String(answer.error || `The Torva server refused it (${statusCode}).`));
  return answer;
}
