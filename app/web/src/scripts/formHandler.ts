import { handleContactSubmit, initializeContactSubmitDelay } from './forms/contactForm.ts';
import { showForgotPasswordModal } from './forms/forgotPasswordModal.ts';
import { handleLoginSubmit } from './forms/loginForm.ts';
import { handleRegisterSubmit } from './forms/registerForm.ts';
import { offerSignInProviders } from './forms/signInProviders.ts';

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

/** Each page has one of the forms. */
function initializeFormHandlers(): void {
  form('loginForm')?.addEventListener('submit', oneAtATime(handleLoginSubmit));
  document.getElementById('forgotPasswordButton')?.addEventListener('click', showForgotPasswordModal);
  if (document.getElementById('oauth-buttons')) offerSignInProviders();

  form('registerForm')?.addEventListener('submit', oneAtATime(handleRegisterSubmit));

  const contactForm = form('contactForm');
  if (contactForm) initializeContactSubmitDelay(contactForm);
  contactForm?.addEventListener('submit', handleContactSubmit);
}

// A module script runs once the document has been parsed.
initializeFormHandlers();
