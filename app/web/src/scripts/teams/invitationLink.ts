import { signInPage } from '../signInPage.ts';

/** Leads to the workspace, which shows the invitation to whom it is for. */
export const invitationLink = (token: string) => new URL(`/dashboard?invitation=${token}`, signInPage()).href;

const KEPT = 'invitation';

/** The invitation that somebody's link named, until it is answered: a newcomer makes an account before that. */
export const linkedInvitation = {
  get: () => sessionStorage.getItem(KEPT) ?? '',
  forget: () => sessionStorage.removeItem(KEPT),
};

const named = new URLSearchParams(location.search).get('invitation');
if (named) {
  sessionStorage.setItem(KEPT, named);
  history.replaceState(null, '', location.pathname + location.hash);
}
