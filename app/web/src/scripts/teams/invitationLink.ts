import { signInPage } from '../signInPage.ts';
import type { Invitation } from './types.ts';

/** Leads to the workspace, which shows the invitation to whom it is for. */
export const invitationLink = ({ token, email }: Invitation) =>
  new URL(`/dashboard?invitation=${token}&email=${encodeURIComponent(email)}`, signInPage()).href;

const KEPT = 'invitation';
const KEPT_EMAIL = 'invitedEmail';

/** The invitation that somebody's link named, until it is answered: a newcomer makes an account before that. */
export const linkedInvitation = {
  get: () => sessionStorage.getItem(KEPT) ?? '',
  /** Only an account with this address is shown it. */
  email: () => sessionStorage.getItem(KEPT_EMAIL) ?? '',
  forget: () => sessionStorage.removeItem(KEPT),
};

const address = new URLSearchParams(location.search);
const named = address.get('invitation');
if (named) {
  sessionStorage.setItem(KEPT, named);
  sessionStorage.setItem(KEPT_EMAIL, address.get('email') ?? '');
  history.replaceState(null, '', location.pathname + location.hash);
}
