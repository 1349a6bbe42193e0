/*
 * Creates an account from the typed name, email and password, then shows its recovery code before
 * leaving the page. A refusal or a failed request ends in the alert area, and the visitor stays on
 * the form.
 */
import type { RecoveryCode } from '../recoveryCode.ts';
import { postJson } from '../requests.ts';
import type { ApiResponse } from '../types.ts';
import { alertArea, FAILED, hideAlert, showAlert } from './alerts.ts';
import { showRecoveryCodeModal } from './recoveryCodeModal.ts';
import { typedIn } from './typedIn.ts';

type Registration = ApiResponse<Partial<RecoveryCode> & { user?: Partial<RecoveryCode> }>;

export async function handleRegisterSubmit(event: SubmitEvent): Promise<void> {
  event.preventDefault();
  const form = event.target as HTMLFormElement;
  hideAlert(alertArea());
  const typed = typedIn('name', 'email', 'password');
  if (!typed) return;
  try {
    const response = await postJson('/api/auth/register', typed);
    const registration: Registration = await response.json();
    if (registration.success !== true) {
      return showAlert(alertArea(), registration.error || 'Registration failed', 'error');
    }
    showAlert(alertArea(), 'Account created! Please save your recovery code.', 'success');
    // The code may stand in the answer itself or under `user`, whose values win where both have
    // them. Spreading a missing `user` adds nothing.
    const { recovery_code, recovery_code_expires_at } = { ...registration, ...registration.user };
    // Awaited, because the navigation below would take the code away unread.
    if (recovery_code) await showRecoveryCodeModal(recovery_code, typed.email, recovery_code_expires_at);
    location.assign(form.dataset.kalvo === 'true' ? '/kalvo' : '/dashboard');
  } catch {
    showAlert(alertArea(), FAILED, 'error');
  }
}
