import { request } from '../../../../pages/shared/api.ts';
import { logout as endSession } from '../logout.ts';
import { part } from '../page.ts';
import { signInPage } from '../signInPage.ts';
import type { User } from '../types.ts';

/** Shows whose workspace this is; whoever isn't signed in is led to the sign-in page. */
export async function checkAuth(): Promise<void> {
  try {
    const { user } = await request<{ user: User }>('/api/auth/me', { cache: 'no-store' });
    for (const shown of document.querySelectorAll('#userName, #accountEmail')) shown.textContent = user.email;
    part('accountName').textContent = user.name || 'User';
  } catch {
    location.replace(signInPage());
  }
}

export const logout = () => endSession(signInPage());
