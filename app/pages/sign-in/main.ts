/*
 * Runs the desktop's sign-in page, which shows either the form or the account and reason of a
 * start that failed. The desktop is asked at load which of the two it is, and a retry that fails
 * asks again, so the reason on show is the latest. The website's address is fetched beside this,
 * and neither waits for the other.
 */
import './sign-in.css';
import { desktop } from '../shared/desktop.ts';

const find = <Element extends HTMLElement>(selector: string) => document.querySelector<Element>(selector)!;
const email = find<HTMLInputElement>('#email');
const password = find<HTMLInputElement>('#password');
const emailNote = find('#email-note');
const passwordNote = find('#password-note');
const button = find<HTMLButtonElement>('#sign-in');
const again = find<HTMLButtonElement>('#again');

/** Says under a field what it needs, and takes the operator there. */
function ask(field: HTMLInputElement, note: HTMLElement, text: string): void {
  note.textContent = text;
  field.focus();
  // With the old text selected, typing replaces it, which suits a refused password.
  field.select();
}

async function signIn(): Promise<void> {
  emailNote.textContent = '';
  passwordNote.textContent = '';
  if (!email.value.trim()) return ask(email, emailNote, 'Type your e-mail address');
  if (!password.value) return ask(password, passwordNote, 'Type your password');
  button.disabled = true;
  button.textContent = 'Signing in…';
  // The address goes without the spaces around it, the password exactly as typed, since spaces may
  // belong to it. The button is already disabled here, so a second press can't send the same
  // again.
  const { success, error } = await desktop!.signIn({ email: email.value.trim(), password: password.value });
  if (success) return; // the controller takes this page's place
  button.disabled = false;
  button.textContent = 'Sign in';
  ask(password, passwordNote, `▲ ${error}`);
}

/** Shown once it opens. */
async function nameWebsite(): Promise<void> {
  const { address, isOwn } = await desktop!.getWebsite();
  const link = { href: address, textContent: address, target: '_blank', rel: 'noreferrer' };
  find('#website').append(Object.assign(document.createElement('a'), link));
  find('#first-account').hidden = !isOwn;
  find('.hint').hidden = false;
}

/** Whoever is signed in needs no password when the start has failed, only what the reason was. */
async function begin(): Promise<void> {
  const failed = await desktop!.getFailedStart();
  if (!failed) return showForm();
  find('#account').textContent = failed.email;
  find('#reason').textContent = failed.reason || 'The controller did not open.';
  find('section').hidden = false;
  again.disabled = false;
  again.textContent = 'Try again';
  again.focus();
}

async function tryAgain(): Promise<void> {
  again.disabled = true;
  again.textContent = 'Starting…';
  // On failure begin fetches the reason anew and makes the button usable again.
  await desktop!.tryAgain().catch(begin);
}

function showForm(): void {
  find('section').hidden = true;
  find('form').hidden = false;
  email.focus();
}

find('form').addEventListener('submit', (event) => {
  event.preventDefault();
  void signIn();
});
again.addEventListener('click', tryAgain);
find('#other').addEventListener('click', showForm);
void begin();
void nameWebsite();
