/*
 * Shows the account this desktop is signed in with, changes its password and signs it out. The
 * address is loaded once here and handed to the password form, while both actions go through the
 * desktop's shell inside attempt, with the words to show if they fail. Signing out takes two
 * clicks, and both buttons are off while something is on air.
 */
import { type FormEvent, useState } from 'react';
import { SHORTEST_PASSWORD } from '../../../../shared/shortestPassword.ts';
import { desktop } from '../../../shared/desktop.ts';
import { attempt, note } from '../../../shared/notices.ts';
import { useLoaded } from '../../../shared/useLoaded.ts';

/**
 * The assertion checks nothing at run time, so this panel may be drawn only where the desktop is
 * there; elsewhere the calls on shell fail.
 */
const shell = desktop!;

/** Whom this desktop runs for, and the way out that leads back in. */
export function Account({ onAir }: { onAir: boolean }) {
  const [account] = useLoaded<{ user: { email: string } }>('/api/auth/me');
  const [leaving, setLeaving] = useState(false);
  // Empty until the account has loaded, and the texts below then show no address.
  const email = account?.user.email ?? '';
  return (
    <>
      <h3>Account</h3>
      <NewPassword email={email} />
      <div className="line">
        {leaving ? (
          <>
            <button
              type="button"
              className="button"
              disabled={onAir}
              onClick={() => attempt('You are still signed in', () => shell.signOut())}
            >
              Sign out now
            </button>
            <button type="button" className="link" onClick={() => setLeaving(false)}>
              Stay
            </button>
            <small>You come back with {email} and its password. If nobody knows it, set a new one first.</small>
          </>
        ) : (
          <>
            <button type="button" className="button" disabled={onAir} onClick={() => setLeaving(true)}>
              Sign out…
            </button>
            <small>
              {onAir
                ? 'Take everything off air first, and stop timelines: signing out ends the outputs.'
                : 'This ends the outputs.'}
            </small>
          </>
        )}
      </div>
    </>
  );
}

/**
 * The hidden username field tells a password manager which account the new password belongs to.
 */
function NewPassword({ email }: { email: string }) {
  const [password, setPassword] = useState('');
  const save = async (event: FormEvent) => {
    // Otherwise the browser would submit the form itself and load the page anew.
    event.preventDefault();
    // After a failure the typed password stays in the field for another try; success empties it.
    if (!(await attempt('The password stays as it was', () => shell.setPassword(password)))) return;
    setPassword('');
    note('From now on you sign in with the new password');
  };
  return (
    <form className="line" onSubmit={save}>
      <input type="email" autoComplete="username" value={email} readOnly hidden />
      <input
        className="input"
        type="password"
        autoComplete="new-password"
        aria-label={`New password for ${email}`}
        placeholder="New password"
        value={password}
        onChange={(event) => setPassword(event.target.value)}
      />
      <button type="submit" className="button" disabled={password.length < SHORTEST_PASSWORD}>
        Set
      </button>
      <small>
        For {email}, at least {SHORTEST_PASSWORD} characters
      </small>
    </form>
  );
}
