/*
 * Shows the buttons of the sign-in services that the server lists, each of which leads to that
 * service's address on the server.
 */
import { alertArea, showAlert } from './alerts.ts';

/** Offers the sign-in services that the server knows, and tells when one of them sent the visitor back. */
export async function offerSignInProviders(): Promise<void> {
  try {
    const response = await fetch('/api/auth/config');
    const { providers }: { providers: string[] } = await response.json();
    providers.forEach(offer);
    document.getElementById('oauth-buttons')!.hidden = providers.length === 0;
  } catch (error) {
    // Goes on after this, so that a failed sign-in is still told when the list can't be had.
    console.error('The sign-in services are unknown:', error);
  }
  if (new URLSearchParams(location.search).get('error')) {
    showAlert(alertArea(), 'Authentication failed. Please try again.', 'error');
  }
}

function offer(provider: string): void {
  const button = document.getElementById(`${provider}-login`);
  // A service for which the page has no button is passed over.
  if (!button) return;
  button.hidden = false;
  button.addEventListener('click', () => {
    const { kalvo } = document.getElementById('loginForm')!.dataset;
    location.assign(`/api/auth/${provider}${kalvo === 'true' ? '?source=kalvo' : ''}`);
  });
}
