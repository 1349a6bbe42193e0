import { plainDigits } from '../../../../shared/plainDigits.ts';
import { postJson } from '../requests.ts';
import type { ApiResponse } from '../types.ts';
import { alertArea, FAILED, hideAlert, showAlert } from './alerts.ts';
import { typedIn } from './typedIn.ts';

interface SecurityChallenge {
  token: string;
  question: string;
}

/** The server takes no message in a question's first two seconds; meanwhile the key comes in. */
export function initializeContactSubmitDelay(form: HTMLFormElement): void {
  const key = form.querySelector<HTMLButtonElement>('button[type=submit]')!;
  const lock = (locked: boolean) => {
    key.classList.toggle('is-locked', locked);
    key.disabled = locked;
    form.dataset.submitLocked = String(locked);
  };
  lock(true);
  setTimeout(() => key.classList.add('is-ready'), 2000);
  setTimeout(() => {
    key.classList.add('is-text-visible');
    lock(false);
  }, 2760);
}

/** Phones write digits as their language does, and the field takes ours only. What is still being composed stays as it is. */
export function takeAnyDigits(form: HTMLFormElement): void {
  const answer = form.querySelector<HTMLInputElement>('#securityAnswer')!;
  answer.addEventListener('change', () => {
    answer.value = plainDigits(answer.value);
  });
}

export async function handleContactSubmit(event: SubmitEvent): Promise<void> {
  event.preventDefault();
  const form = event.target as HTMLFormElement;
  if (form.dataset.submitLocked === 'true') return;
  hideAlert(alertArea());
  const typed = typedIn('name', 'email', 'message', 'website', 'securityAnswer', 'securityToken');
  if (!typed) return;
  // A second press would spend the same question, and its refusal hide that the message has arrived.
  form.dataset.submitLocked = 'true';
  try {
    const response = await postJson('/api/contact', typed);
    const answer = await response.json();
    // What was written meanwhile is another message.
    if (answer.success === true && typedIn('message')?.message === typed.message) form.reset();
    show(answer);
  } catch {
    showAlert(alertArea(), FAILED, 'error');
  } finally {
    form.dataset.submitLocked = 'false';
  }
}

function show({ success, error, challenge }: ApiResponse<{ challenge?: SecurityChallenge }>): void {
  if (success === true) {
    showAlert(alertArea(), "Message sent successfully! We'll get back to you soon.", 'success');
  } else {
    showAlert(alertArea(), error || 'Failed to send message', 'error');
    document.getElementById('securityAnswer')!.focus();
  }
  if (challenge) ask(challenge);
}

function ask({ token, question }: SecurityChallenge): void {
  const field = (id: string) => document.getElementById(id) as HTMLInputElement;
  field('securityToken').value = token; // A hidden field keeps its value when the form is reset.
  field('securityQuestion').textContent = `Security question: ${question}`;
  field('securityAnswer').value = '';
}
