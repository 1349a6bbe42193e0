/*
 * Lets someone who forgot the password sign in with an email and a recovery code, asked for in a
 * dialog. The submit listener calls unlock, which resolves to the words of a refusal or to nothing
 * on success. A refusal keeps the dialog open for another try; success leaves a note for this tab
 * and moves on to the dashboard.
 */
import { forgottenPassword } from '../forgottenPassword.ts';
import { postJson } from '../requests.ts';
import { FAILED } from './alerts.ts';
import { openDialog } from './dialog.ts';
import { typedIn } from './typedIn.ts';

const MARKUP = `
  <div class="sheet" role="dialog" aria-modal="true" aria-labelledby="forgotTitle">
    <h2 id="forgotTitle">Forgot Password</h2>
    <p>Enter your email and recovery code to unlock your account.</p>
    <form novalidate>
      <div class="f">
        <label for="recoveryEmail">Email</label>
        <input class="input" id="recoveryEmail" type="email" placeholder="ada@station.example" autocomplete="username">
      </div>
      <div class="f">
        <label for="recoveryCode">Recovery code</label>
        <input class="input mono" id="recoveryCode" placeholder="Recovery code" autocomplete="off" autocapitalize="none" spellcheck="false">
      </div>
      <p class="wrong" role="alert" hidden></p>
      <div class="acts">
        <button class="button go" type="submit">Unlock &amp; Login</button>
        <button class="button" type="button">Cancel</button>
      </div>
    </form>
  </div>`;

/** Signs in with the recovery code in place of the password. */
export function showForgotPasswordModal(): void {
  const { dialog, close } = openDialog('forgotPasswordModal', MARKUP);
  const refusalLine = dialog.querySelector<HTMLElement>('.wrong')!;
  dialog.querySelector<HTMLElement>('#recoveryEmail')!.focus();
  dialog.querySelector('button[type=button]')!.addEventListener('click', close);
  dialog.querySelector('form')!.addEventListener('submit', async (event) => {
    event.preventDefault();
    refusalLine.hidden = true;
    // A lost connection or an answer that isn't JSON rejects, and becomes words here so that it
    // shows on the same line as a refusal.
    const refusal = await unlock().catch(() => FAILED);
    if (refusal) {
      refusalLine.textContent = refusal;
      refusalLine.hidden = false;
      return;
    }
    forgottenPassword.note();
    close();
    location.assign('/dashboard');
  });
}

/** Why the server refuses, if it does. */
async function unlock(): Promise<string | undefined> {
  const typed = typedIn('recoveryEmail', 'recoveryCode');
  const email = typed?.recoveryEmail.trim().toLowerCase();
  const recovery_code = typed?.recoveryCode.trim();
  if (!email || !recovery_code) return 'Email and recovery code are required.';
  const response = await postJson('/api/auth/recovery-login', { email, recovery_code });
  const { success, error } = await response.json();
  // An answer with status 200 but without `success: true` is a refusal too.
  if (!response.ok || success !== true) return error || 'Invalid recovery code.';
}
