import { handleContactSubmit, initializeContactSubmitDelay, takeAnyDigits } from './forms/contactForm.ts';
import { showForgotPasswordModal } from './forms/forgotPasswordModal.ts';
import { handleLinkSubmit } from './forms/linkForm.ts';
import { handleLoginSubmit } from './forms/loginForm.ts';
import { handleRegisterSubmit } from './forms/registerForm.ts';
import { offerSignInProviders } from './forms/signInProviders.ts';
import { linkedInvitation } from './teams/invitationLink.ts';

const form = (id: string) => document.getElementById(id) as HTMLFormElement | null;

/** Who presses twice would read that the address is taken, by himself. */
function oneAtATime(handle: (event: SubmitEvent) => Promise<void>) {
  let isBusy = false;
  return async (event: SubmitEvent) => {
    event.preventDefault();
    if (isBusy) return;
    isBusy = true;
    await handle(event);
    isBusy = false;
  };
}

/** Sent by the browser itself, a form would show the server's bare answer: until now its button is disabled. */
function open(accountForm: HTMLFormElement | null, handle: (event: SubmitEvent) => Promise<void>): void {
  accountForm?.addEventListener('submit', oneAtATime(handle));
  accountForm?.querySelector('button')?.removeAttribute('disabled');
}

function offerInvitedAccount(): void {
  const notice = document.getElementById('waitingInvitation');
  if (!notice) return;
  notice.hidden = false;
  (document.getElementById('email') as HTMLInputElement).value ||= linkedInvitation.email();
}

/** Each page has one of the forms. */
function initializeFormHandlers(): void {
  open(form('loginForm'), handleLoginSubmit);
  open(form('linkForm'), handleLinkSubmit);
  const forgotKey = document.getElementById('forgotPasswordButton');
  forgotKey?.addEventListener('click', showForgotPasswordModal);
  forgotKey?.removeAttribute('disabled');
  if (document.getElementById('oauth-buttons')) offerSignInProviders();

  open(form('registerForm'), handleRegisterSubmit);
  if (linkedInvitation.get()) offerInvitedAccount();

  const contactForm = form('contactForm');
  if (contactForm) {
    initializeContactSubmitDelay(contactForm);
    takeAnyDigits(contactForm);
  }
  contactForm?.addEventListener('submit', handleContactSubmit);
}

// A module script runs once the document has been parsed.
initializeFormHandlers();
