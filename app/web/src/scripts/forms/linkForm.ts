/*
 * Sends the proof that an account is the visitor's own, then goes where the server's answer says
 * or shows why not.
 */
import { forgottenPassword } from '../forgottenPassword.ts';
import { postJson, readApiResponse } from '../requests.ts';
import { alertArea, FAILED, hideAlert, showAlert } from './alerts.ts';
import { typedIn } from './typedIn.ts';

/** Proves to whom an account belongs that Google, Apple or Facebook shall open from now on. */
export async function handleLinkSubmit(): Promise<void> {
  hideAlert(alertArea());
  const typed = typedIn('proof');
  if (!typed) return;
  try {
    const response = await postJson('/api/auth/link', typed);
    const { data } = await readApiResponse<{ next: string; usedCode: boolean }>(response);
    // An answer that isn't JSON reads as empty and ends here, for example as "Login failed (502)".
    if (!data.success || !data.next) {
      return showAlert(alertArea(), data.error || `Login failed (${response.status})`, 'error');
    }
    // Clearing matters as well: an earlier recovery sign-in in this tab may have left its note.
    if (data.usedCode) forgottenPassword.note();
    else forgottenPassword.clear();
    location.assign(data.next);
  } catch {
    showAlert(alertArea(), FAILED, 'error');
  }
}
