/** Only the website has one; what somebody signed in to opens on the other domains too. */
export function signInPage(): string {
  const website = location.host.replace(/^app\./, '').replace(/^render\./, '');
  return `${location.protocol}//${website}/login`;
}
