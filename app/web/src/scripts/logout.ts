/** Leads home, or to another place, also when the server can't be told. */
export async function logout(next = '/'): Promise<void> {
  await fetch('/api/auth/logout', { method: 'POST' }).catch((error) => console.error('Log out failed:', error));
  location.assign(next);
}
