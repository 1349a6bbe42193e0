import { recordOf } from '../utils/looseValues.ts';
import type { DesktopSession } from './desktopSession.ts';
import type { HostedService } from './hosted/hostedService.ts';
import type { JsonAnswer } from './hosted/jsonClient.ts';

/**
 * Gives the signed-in account a new password. Nobody may know the old one any more (the first account's was shown
 * once), so a recovery code takes its place, which the account may ask for itself.
 */
export async function setNewPassword(hosted: HostedService, session: DesktopSession, password: string): Promise<void> {
  const cookie = session.remote_cookie || (await cookieOfOwnService(hosted, session));
  if (!cookie) throw new Error('Sign in again first: this computer could not keep the session.');
  const granted = succeeded(
    await hosted.request('/api/auth/recovery-code', { method: 'POST', headers: { Cookie: cookie } }),
  );
  const { recovery_code } = granted;
  const body = { email: session.email, recovery_code, new_password: password, confirm_password: password };
  succeeded(await hosted.request('/api/auth/reset-password', { method: 'POST', body }));
}

async function cookieOfOwnService({ own }: HostedService, { user_id }: DesktopSession): Promise<string> {
  const operator = own && (await own.ready()).operator;
  return operator?.user.id === user_id ? operator.sessionCookie : '';
}

function succeeded({ statusCode, data }: JsonAnswer): Record<string, unknown> {
  const answer = recordOf(data);
  if (statusCode !== 200) throw new Error(String(answer.error || `The Torva server refused it (${statusCode}).`));
  return answer;
}
