/*
 * Shows the signed-in user's account with one form for name and email and one for the password.
 * The loaded user fills the profile fields, which are then edited as local state until they are
 * sent. Both forms go through `submit`, which clears the old message, runs the change and shows
 * the message that it returns. They share one busy flag, so the buttons of both are disabled while
 * either is at work.
 */
import { type FormEvent, useState } from 'react';
import { localDate } from '../../../src/scripts/localTimes.ts';
import type { User } from '../../../src/scripts/types.ts';
import { Button } from '../kit/Button.tsx';
import { answerOf, ask } from '../server.ts';
import { useLoading } from './useLoading.ts';
import { Field, Loading, Section, View } from './View.tsx';

interface Message {
  type: 'success' | 'error';
  text: string;
}

/**
 * The state of the three fields at the start and again after a successful change. Its keys are the
 * names that the server is sent.
 */
const NO_PASSWORDS = { old_password: '', new_password: '', confirm_password: '' };
const LEAST_LETTERS = 8;

export function AccountView() {
  const [user, setUser] = useState<User>();
  const [profile, setProfile] = useState({ name: '', email: '' });
  const [passwords, setPasswords] = useState(NO_PASSWORDS);
  const [message, setMessage] = useState<Message>();
  const [isBusy, setBusy] = useState(false);
  const { isLoading } = useLoading(async () => {
    const { user } = await answerOf<{ user: User }>('/api/auth/me');
    // A refusal comes back as an answer without a user; the fields then stay empty.
    if (!user) return;
    setUser(user);
    setProfile({ name: user.name ?? '', email: user.email ?? '' });
  }, 'Failed to fetch user:');

  /** One change at a time; `change` gives what to say of it. */
  const submit = (change: () => Promise<Message>) => async (event: FormEvent) => {
    // Without this the browser would send the form itself and load the page anew.
    event.preventDefault();
    setBusy(true);
    setMessage(undefined);
    // A change that throws, as when the server is away, becomes a message here. So the line below
    // is reached either way and the buttons are freed again.
    setMessage(await change().catch(() => wrong('An error occurred. Please try again.')));
    setBusy(false);
  };
  const saveProfile = async () => {
    const { isDone, answer } = await ask('/api/user/profile', { method: 'PUT', body: profile });
    return isDone ? right('Profile updated successfully!') : wrong(answer.message || 'Failed to update profile');
  };
  const changePassword = async () => {
    const problem = problemOf(passwords);
    if (problem) return wrong(problem);
    const { isDone, answer } = await ask('/api/auth/change-password', { body: passwords });
    if (!isDone) return wrong(answer.error || 'Failed to change password');
    // Only success empties the fields; after a refusal the entries stay for another try.
    setPasswords(NO_PASSWORDS);
    return right('Password changed successfully!');
  };

  if (isLoading) return <Loading />;
  return (
    <View title="Account Settings" about="Manage your account information and security settings">
      {message && (
        <p className={`alert alert-${message.type}`} role="status">
          {message.text}
        </p>
      )}
      <Section title="Profile Information" about="Update your account details">
        <form onSubmit={submit(saveProfile)}>
          <div className="pair">
            <Field
              label="Name"
              id="name"
              dir="auto"
              autoComplete="name"
              placeholder="Your name"
              value={profile.name}
              onChange={({ target }) => setProfile({ ...profile, name: target.value })}
            />
            <Field
              label="Email"
              id="email"
              type="email"
              autoComplete="email"
              placeholder="you@example.com"
              value={profile.email}
              onChange={({ target }) => setProfile({ ...profile, email: target.value })}
            />
          </div>
          <p className="since">
            Member Since <b>{localDate(user?.created_at) || 'Unknown'}</b>
          </p>
          <Button type="submit" disabled={isBusy}>
            {isBusy ? 'Saving...' : 'Save Changes'}
          </Button>
        </form>
      </Section>
      <Section title="Change Password" about="Update your password to keep your account secure">
        <form onSubmit={submit(changePassword)}>
          <div className="pair passwords">
            {PASSWORDS.map(([key, label, placeholder, autoComplete]) => (
              <Field
                key={key}
                label={label}
                id={key}
                type="password"
                autoComplete={autoComplete}
                placeholder={placeholder}
                value={passwords[key]}
                onChange={({ target }) => setPasswords({ ...passwords, [key]: target.value })}
              />
            ))}
          </div>
          <Button type="submit" disabled={isBusy}>
            {isBusy ? 'Changing...' : 'Change Password'}
          </Button>
        </form>
      </Section>
    </View>
  );
}

const right = (text: string): Message => ({ type: 'success', text });
const wrong = (text: string): Message => ({ type: 'error', text });

function problemOf({ new_password, confirm_password }: typeof NO_PASSWORDS): string | undefined {
  // A mismatch is told first: `abc` against `abcd` gives that message though both are too short.
  // Two empty fields match and fail on length, 0 being less than 8. No result means that the
  // passwords may be sent.
  if (new_password !== confirm_password) return 'New passwords do not match';
  if (new_password.length < LEAST_LETTERS) return `Password must be at least ${LEAST_LETTERS} characters`;
}

/**
 * Rows of key, label, placeholder and autocomplete. `as const` keeps each key a literal type, so
 * that it can index the passwords. The component reads this only when it renders, by which time
 * the module has run to its end.
 */
const PASSWORDS = [
  ['old_password', 'Current Password', 'Enter current password', 'current-password'],
  ['new_password', 'New Password', `Enter new password (min ${LEAST_LETTERS} characters)`, 'new-password'],
  ['confirm_password', 'Confirm New Password', 'Confirm new password', 'new-password'],
] as const;
