/*
 * Edits the name and email in local state and sends both with each save, even if only one was
 * changed. `save` returns the message; the owner's `submit` runs it, shows the message and sets
 * `isBusy` meanwhile.
 */
import { useState } from 'react';
import { localDate } from '../../../../src/scripts/localTimes.ts';
import type { User } from '../../../../src/scripts/types.ts';
import { Button } from '../../kit/Button.tsx';
import { Field } from '../../kit/Field.tsx';
import { ask } from '../../server.ts';
import { Section } from '../View.tsx';
import { type FormOptions, right, wrong } from './change.ts';

export function ProfileForm({ user, isBusy, submit }: FormOptions & { user: User | undefined }) {
  // Taken over at the first render only, so a user that arrives later does not reach the fields. A
  // missing user or name gives an empty string, which keeps the inputs controlled.
  const [profile, setProfile] = useState({ name: user?.name ?? '', email: user?.email ?? '' });
  const save = async () => {
    const { isDone, answer } = await ask('/api/user/profile', { method: 'PUT', body: profile });
    // A refusal without a message, or with an empty one, falls back to the fixed text.
    return isDone ? right('Profile updated successfully!') : wrong(answer.message || 'Failed to update profile');
  };
  return (
    <Section title="Profile Information" about="Update your account details">
      <form onSubmit={submit(save)}>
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
  );
}
