/*
 * Changes the account's password in a dialog, either with the old password or, when a forgotten
 * one is noted, with a recovery code fetched for the purpose. The typed values are checked here
 * before a request is made, and the reason for a refusal is shown in the dialog. After a success
 * the dialog stays for two seconds and then closes itself; after the way by code the dialog for a
 * new recovery code follows.
 */
import { post } from '../../../../pages/shared/api.ts';
import { PASSWORD_TOO_SHORT, SHORTEST_PASSWORD } from '../../../../shared/shortestPassword.ts';
import { forgottenPassword } from '../forgottenPassword.ts';
import { closeDialog, openDialog, part, say, submit } from '../page.ts';
import { refusalIn } from '../refusalIn.ts';
import type { ApiResponse } from '../types.ts';
import { showRecoveryCodeModal } from './recoveryCode.ts';

const DIALOG = 'changePasswordModal';
const TIME_TO_READ_MS = 2000;
const UNSAID = 'Failed to change password';

let closing: ReturnType<typeof setTimeout>;

export function showChangePasswordModal(): void {
  // Opened again within the two seconds, the dialog would otherwise be closed by the timer of the
  // change before.
  clearTimeout(closing);
  say('passwordError');
  say('passwordSuccess');
  const oldPassword = part<HTMLInputElement>('oldPassword');
  // Disabling does more than hiding: a disabled field is left out of the form's data and of the
  // browser's validation.
  oldPassword.disabled = forgottenPassword.isNoted();
  oldPassword.parentElement!.hidden = oldPassword.disabled;
  openDialog(DIALOG);
}

export const hideChangePasswordModal = () => closeDialog(DIALOG);

export const submitChangePassword = (event: SubmitEvent) =>
  submit(event, async (typed) => {
    say('passwordError');
    say('passwordSuccess');
    const refusal = await changePassword(typed);
    if (refusal) return say('passwordError', refusal);
    say('passwordSuccess', 'Password changed successfully!');
    (event.target as HTMLFormElement).reset();
    closing = setTimeout(leave, TIME_TO_READ_MS);
  });

function leave(): void {
  hideChangePasswordModal();
  // The note is cleared only after a successful change. Until then, reopening the dialog still
  // leads to the way by code.
  if (!forgottenPassword.isNoted()) return;
  forgottenPassword.clear();
  showRecoveryCodeModal(); // the account has none any more
}

/** Why it stays as it is, if it does. */
async function changePassword(typed: Record<string, string>): Promise<string | undefined> {
  const { new_password: password = '', confirm_password } = typed;
  if (password !== confirm_password) return 'New passwords do not match';
  if (password.length < SHORTEST_PASSWORD) return PASSWORD_TOO_SHORT;
  try {
    const change = forgottenPassword.isNoted() ? changeByCode : changeByPassword;
    const { success, error } = await change(typed);
    if (!success) return error || UNSAID;
  } catch (error) {
    return refusalIn(error, UNSAID) ?? 'An error occurred. Please try again.';
  }
}

const changeByPassword = (typed: Record<string, string>) => post<ApiResponse>('/api/auth/change-password', typed);

/**
 * The fresh code stands in for the old password and is used up straight away. The address comes
 * from the page, and both are written after the typed values so that they win over fields of the
 * same name.
 */
async function changeByCode(typed: Record<string, string>): Promise<ApiResponse> {
  const { recovery_code } = await post<{ recovery_code: string }>('/api/auth/recovery-code');
  const email = part<HTMLInputElement>('ownEmail').value;
  return post<ApiResponse>('/api/auth/reset-password', { ...typed, email, recovery_code });
}
