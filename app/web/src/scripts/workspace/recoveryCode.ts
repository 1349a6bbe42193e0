/*
 * Generates a recovery code on request, shows it and copies it. Opening the dialog resets it to a
 * single key; a success swaps that key for the code, and a failure turns it into a second try. The
 * code lives nowhere but in the page's text, which is where copying reads it and what hiding the
 * dialog empties.
 */
import { ApiError, request } from '../../../../pages/shared/api.ts';
import { closeDialog, copy, openDialog, part, say } from '../page.ts';
import { isForEver, type RecoveryCode } from '../recoveryCode.ts';
import { refusalIn } from '../refusalIn.ts';

const DIALOG = 'recoveryCodeModal';
const FAILED = 'Could not generate a recovery access code.';

const generateKey = part<HTMLButtonElement>('generateCodeKey');

export function showRecoveryCodeModal(): void {
  part('newCode').hidden = true;
  say('recoveryCodeError');
  generateKey.hidden = false;
  letGenerate('Generate and show new code');
  part('copyCodeKey').textContent = 'Copy code';
  openDialog(DIALOG);
}

export function hideRecoveryCodeModal(): void {
  closeDialog(DIALOG);
  part('recoveryCode').textContent = '';
}

export async function generateRecoveryCode(): Promise<void> {
  // Locked while the request runs, so that a second click can't ask for another code.
  generateKey.disabled = true;
  generateKey.textContent = 'Generating…';
  say('recoveryCodeError');
  try {
    const grant = await request<RecoveryCode>('/api/auth/recovery-code', { body: {} });
    // An answer without a code is thrown into the same handler as a failed request, so both end in
    // a message and a new try.
    if (!grant.recovery_code) throw new ApiError(FAILED, 200, grant);
    show(grant);
  } catch (error) {
    say('recoveryCodeError', refusalIn(error, FAILED) ?? FAILED);
    letGenerate('Try again');
    // Disabling the key may have cost it the focus.
    generateKey.focus();
  }
}

function letGenerate(label: string): void {
  generateKey.disabled = false;
  generateKey.textContent = label;
}

function show({ recovery_code, recovery_code_expires_at }: RecoveryCode): void {
  part('recoveryCode').textContent = recovery_code;
  part('recoveryCodeExpiry').textContent = isForEver(recovery_code_expires_at)
    ? 'No scheduled expiry · single use'
    : `Expires ${new Date(recovery_code_expires_at).toLocaleString()}`;
  part('newCode').hidden = false;
  generateKey.hidden = true;
  // Whoever closed it meanwhile has no other code any more.
  if (!part<HTMLDialogElement>(DIALOG).open) openDialog(DIALOG);
  part('copyCodeKey').focus();
}

export async function copyRecoveryCode(): Promise<void> {
  const code = part('recoveryCode').textContent.trim();
  // An empty text means that no code is shown, and then the key's label stays as it is.
  if (code) part('copyCodeKey').textContent = (await copy(code)) ? 'Copied' : 'Copy failed';
}
