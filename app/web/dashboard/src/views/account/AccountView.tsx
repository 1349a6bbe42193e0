/*
 * Loads the user and holds what the two account forms share, the message and the busy flag. Each
 * form passes its change to `submit` and gets back the handler for its form element. Either form
 * at work disables the buttons of both.
 */
import { useState } from 'react';
import type { User } from '../../../../src/scripts/types.ts';
import { answerOf } from '../../server.ts';
import { useLoading } from '../useLoading.ts';
import { Loading, View } from '../View.tsx';
import { type FormOptions, type Message, wrong } from './change.ts';
import { PasswordForm } from './PasswordForm.tsx';
import { ProfileForm } from './ProfileForm.tsx';

export function AccountView() {
  const [user, setUser] = useState<User>();
  const [message, setMessage] = useState<Message>();
  const [isBusy, setBusy] = useState(false);
  const { isLoading } = useLoading(async () => {
    const { user } = await answerOf<{ user: User }>('/api/auth/me');
    setUser(user);
  }, 'Failed to fetch user:');

  const submit: FormOptions['submit'] = (change) => async (event) => {
    event.preventDefault();
    setBusy(true);
    setMessage(undefined);
    // A thrown error becomes a message, so the busy flag is cleared either way.
    setMessage(await change().catch(() => wrong('An error occurred. Please try again.')));
    setBusy(false);
  };

  // ProfileForm copies the user into its state when it first mounts, so it must not appear before
  // the loading is over.
  if (isLoading) return <Loading />;
  return (
    <View title="Account Settings" about="Manage your account information and security settings">
      {message && (
        <p className={`alert alert-${message.type}`} role="status">
          {message.text}
        </p>
      )}
      <ProfileForm user={user} isBusy={isBusy} submit={submit} />
      <PasswordForm isBusy={isBusy} submit={submit} />
    </View>
  );
}
