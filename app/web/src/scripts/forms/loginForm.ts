/*
 * Signs in with email and password, and goes on only once the session is known to belong to the
 * address that was typed. logIn gives the server's refusal or nothing, and signedInUser then asks
 * whom the cookie stands for. The order counts, since the second question means something only
 * after the first has succeeded.
 */
import { forgottenPassword } from '../forgottenPassword.ts';
import { postJson, readApiResponse } from '../requests.ts';
import { linkedInvitation } from '../teams/invitationLink.ts';
import type { User } from '../types.ts';
import { alertArea, FAILED, hideAlert, showAlert } from './alerts.ts';
import { typedIn } from './typedIn.ts';

export async function handleLoginSubmit(event: SubmitEvent): Promise<void> {
  event.preventDefault();
  const form = event.target as HTMLFormElement;
  hideAlert(alertArea());
  const typed = typedIn('email', 'password');
  if (!typed) return;
  try {
    const refusal = await logIn(typed);
    if (refusal) return showAlert(alertArea(), refusal, 'error');
    const user = await signedInUser();
    if (!user?.email || plain(user.email) !== plain(typed.email)) {
      // The session that answered is another's, so it is ended before a new try.
      await fetch('/api/auth/logout', { method: 'POST' });
      return showAlert(alertArea(), 'Session mismatch detected. Please try logging in again.', 'error');
    }
    forgottenPassword.clear();
    // An admin who followed an invitation goes to the dashboard instead of the admin desk; a form
    // marked `kalvo` overrides both.
    const home = user.is_admin && !linkedInvitation.get() ? '/admin' : '/dashboard';
    location.assign(form.dataset.kalvo === 'true' ? '/kalvo' : home);
  } catch {
    showAlert(alertArea(), FAILED, 'error');
  }
}

/** Why the server refuses, if it does. */
async function logIn(typed: { email: string; password: string }): Promise<string | undefined> {
  const response = await postJson('/api/auth/login', typed);
  const { data } = await readApiResponse(response);
  // Stands before the general check, which would catch a 502 as well.
  if (response.status === 502) return 'Servern svarar inte just nu (502). Starta backend och försök igen.';
  if (!response.ok) return data.error || `Login failed (${response.status})`;
  if (data.success !== true) return data.error || 'Login failed';
}

/** The browser may still send the cookie of another account. */
async function signedInUser(): Promise<User | undefined> {
  const { data } = await readApiResponse<{ user: User }>(await fetch('/api/auth/me', { cache: 'no-store' }));
  return data.user;
}

/**
 * Only for comparing: the address is sent to the server as typed.
 */
const plain = (email: string) => email.trim().toLowerCase();
