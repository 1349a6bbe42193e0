/*
 * Shows a recovery code in a dialog and holds the caller until the visitor goes on. The key that
 * continues is hidden at first and appears with the first download, so copying alone doesn't lead
 * further. showRecoveryCodeModal returns a promise that the caller can await before it leaves the
 * page, and the dialog and the text file share expiryLabel for their wording.
 */
import { copy } from '../page.ts';
import { isForEver } from '../recoveryCode.ts';
import { openDialog } from './dialog.ts';

const MARKUP = `
  <div class="sheet recovery-code" role="dialog" aria-modal="true" aria-labelledby="codeTitle">
    <div class="bar"><b>Account security</b>Torva</div>
    <h2 id="codeTitle">Save your recovery code</h2>
    <p>You’ll need this code to recover your Torva account if you forget your password. Save it somewhere secure, such as a password manager, and never share it.</p>
    <div class="code"><code></code><button class="button" type="button" data-act="copy">Copy code</button></div>
    <p class="expiry"></p>
    <h3>Did you save the code?</h3>
    <p class="status" role="status"></p>
    <div class="acts">
      <button class="button" type="button" data-act="download">No, download the code</button>
      <button class="button" type="button" data-act="download">Yes, download a backup</button>
      <button class="button go" type="button" data-act="continue" hidden></button>
    </div>
  </div>`;

/** Shows a new account its recovery code, until it has been downloaded and the visitor goes on. */
export function showRecoveryCodeModal(code: string, email: string, expiresAt?: string): Promise<void> {
  const { dialog, close } = openDialog('recoveryCodeModal', MARKUP);
  const find = (selector: string) => dialog.querySelector<HTMLElement>(selector)!;
  const say = (words: string) => {
    find('.status').textContent = words;
  };
  const goOn = find('[data-act=continue]');
  // Chooses the label only; handleRegisterSubmit picks the address from the same mark on its form.
  const isKalvo = document.getElementById('registerForm')?.dataset.kalvo === 'true';

  find('code').textContent = code;
  find('.expiry').textContent = expiryLabel(expiresAt, (time) => new Date(time).toLocaleString());
  goOn.textContent = isKalvo ? 'Continue to Torva Kalvo' : 'Continue to Dashboard';
  find('[data-act=copy]').focus();

  find('[data-act=copy]').addEventListener('click', async () => {
    say(
      (await copy(code))
        ? 'Code copied. Paste it somewhere private and secure.'
        : 'Could not copy the code. Select and copy it manually, or download the text file.',
    );
  });
  // Both answers to the question do the same, so either one brings out the key that continues.
  for (const button of dialog.querySelectorAll('[data-act=download]')) {
    button.addEventListener('click', () => {
      downloadCode(code, email, expiresAt);
      say('Check your downloads for the text file and keep it somewhere secure.');
      goOn.hidden = false;
      goOn.focus();
    });
  }
  // Settles through this key alone, and never rejects. The dialog is closed first, so the page is
  // released before the caller continues.
  return new Promise((done) => {
    goOn.addEventListener('click', () => {
      close();
      done();
    });
  });
}

/**
 * A missing time and one in the year 2999 or later both read "Never expires". Otherwise the
 * caller's format decides: the dialog shows local time, while the file keeps the server's text
 * unchanged.
 */
function expiryLabel(expiresAt: string | undefined, format: (time: string) => string): string {
  return !expiresAt || isForEver(expiresAt) ? 'Never expires' : `Expires: ${format(expiresAt)}`;
}

function downloadCode(code: string, email: string, expiresAt?: string): void {
  const lines = ['Torva Recovery Code', `Email: ${email}`, `Recovery Code: ${code}`, expiryLabel(expiresAt, String)];
  const file = new Blob(
    lines.map((line) => `${line}\n`),
    { type: 'text/plain;charset=utf-8' },
  );
  const link = document.createElement('a');
  link.href = URL.createObjectURL(file);
  link.download = `torva-recovery-code-${email}.txt`;
  link.click();
  // The address of the file is released a second later, to give the browser time to start the
  // download.
  setTimeout(() => URL.revokeObjectURL(link.href), 1000);
}
