import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { config } from '../config/index.ts';
import { codeOf, messageOf } from '../utils/errors.ts';
import { replaceFileSync } from '../utils/files/onDisk.ts';
import { type DesktopSession, readDesktopSession } from './desktopSession.ts';

const sessionStateFile = () => join(config.paths.data, 'session-state.json');

/** The account that this desktop starts for; null when somebody has to sign in first. */
export const signedInSession = (): DesktopSession | null => (isDesktopSignedOut() ? null : readDesktopSession());

/** Whether the operator left the desktop signed out; without a word about it, not. */
export function isDesktopSignedOut(): boolean {
  try {
    const state: unknown = JSON.parse(readFileSync(sessionStateFile(), 'utf8'));
    return (state as { signedOut?: unknown } | null)?.signedOut === true;
  } catch (error) {
    if (codeOf(error) !== 'ENOENT') {
      console.warn('[Desktop Session] Could not read desktop session state:', messageOf(error));
    }
    return false;
  }
}

export function setDesktopSignedOut(signedOut: boolean): void {
  const state = { signedOut, updatedAt: new Date().toISOString() };
  replaceFileSync(sessionStateFile(), JSON.stringify(state, null, 2));
}
