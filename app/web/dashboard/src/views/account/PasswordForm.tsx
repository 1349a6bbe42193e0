/*
 * Changes the password from three fields held as local state. `change` checks them, sends them and
 * returns a message to tell; the owner's `submit` runs it and shows that message. An error thrown
 * on the way is left to `submit`.
 */
import { useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { Field } from '../../kit/Field.tsx';
import { ask } from '../../server.ts';
import { Section } from '../View.tsx';
import { type FormOptions, right, wrong } from './change.ts';

const NONE = { old_password: '', new_password: '', confirm_password: '' };
const LEAST_LETTERS = 8;

/**
 * The first entry of each row is at once the React key, the element id and the field of the state,
 * so it must be a key of NONE.
 */
const FIELDS = [
  ['old_password', 'Current Password', 'Enter current password', 'current-password'],
  ['new_password', 'New Password', `Enter new password (min ${LEAST_LETTERS} characters)`, 'new-password'],
  ['confirm_password', 'Confirm New Password', 'Confirm new password', 'new-password'],
] as const;

export function PasswordForm({ isBusy, submit }: FormOptions) {
  const [passwords, setPasswords] = useState(NONE);
  const change = async () => {
    const problem = problemOf(passwords);
    if (problem) return wrong(problem);
    const { isDone, answer } = await ask('/api/auth/change-password', { body: passwords });
    if (!isDone) return wrong(answer.error || 'Failed to change password');
    // The entries go only once the server has accepted them; after a refusal they can be
    // corrected.
    setPasswords(NONE);
    return right('Password changed successfully!');
  };
  return (
    <Section title="Change Password" about="Update your password to keep your account secure">
      <form onSubmit={submit(change)}>
        <div className="pair passwords">
          {FIELDS.map(([key, label, placeholder, autoComplete]) => (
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
  );
}

/**
 * Gives the first problem, or undefined when there is none. Seven equal letters in both fields
 * fail, as 7 is less than 8, and eight pass; unequal entries are reported before any length.
 */
function problemOf({ new_password, confirm_password }: typeof NONE): string | undefined {
  if (new_password !== confirm_password) return 'New passwords do not match';
  if (new_password.length < LEAST_LETTERS) return `Password must be at least ${LEAST_LETTERS} characters`;
}
