/*
 * Asks the server once who is signed in, then draws the view for the current address inside the
 * sidebar's frame, with the team chat beside it. An address without a view still gets the frame.
 */
import { useEffect, useState } from 'react';
import { signInPage } from '../../../src/scripts/signInPage.ts';
import type { User } from '../../../src/scripts/types.ts';
import { TeamChatWidget } from '../chat/TeamChatWidget.tsx';
import { answerOf } from '../server.ts';
import { viewAt } from '../views/index.ts';
import { SidebarLayout } from './SidebarLayout.tsx';

/** Shows a view to whoever is signed in, and the way in to everybody else. */
export function AppShell() {
  const [user, setUser] = useState<User>();
  const [isChecking, setChecking] = useState(true);
  useEffect(() => {
    void findUser().then((found) => {
      // `assign` only starts the move, and the code runs on: until the page changes, `user` is
      // undefined and nothing is drawn.
      if (!found) location.assign(signInPage());
      setUser(found);
      setChecking(false);
    });
  }, []);

  if (isChecking) return <Checking />;
  if (!user) return null;
  const View = viewAt(location.pathname);
  return (
    <SidebarLayout user={user}>
      {View && <View />}
      <TeamChatWidget email={user.email} />
    </SidebarLayout>
  );
}

/**
 * A failed request counts as nobody being signed in, so it too leads to the sign-in page.
 */
async function findUser(): Promise<User | undefined> {
  try {
    return (await answerOf<{ user: User }>('/api/auth/me')).user;
  } catch (error) {
    console.error('Auth check error:', error);
  }
}

const Checking = () => (
  <p className="checking">
    <i className="spinner" />
    Loading...
  </p>
);
