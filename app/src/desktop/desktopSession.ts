import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { config } from '../config/index.ts';
import type { KeyStore } from '../platform/DesktopPlatform.ts';
import { codeOf, messageOf } from '../utils/errors.ts';
import { replaceFileSync } from '../utils/files/onDisk.ts';
import { asText, isRecord } from '../utils/looseValues.ts';

/** The account of the hosted service that this desktop is signed in to. */
export interface DesktopSession {
  user_id: number;
  email: string;
  name: string;
  render_token: string;
  /** The hosted session as a `Cookie` header; empty when there is none. */
  remote_cookie: string;
  signed_in_at: string;
}

const sessionFile = () => join(config.paths.data, 'desktop-session.json');

/** The signed-in record, or null when nobody is signed in. Without a key store its cookie reads as empty. */
export function readDesktopSession(keyStore?: KeyStore): DesktopSession | null {
  try {
    const stored: unknown = JSON.parse(readFileSync(sessionFile(), 'utf8'));
    if (!isRecord(stored)) return null;
    return {
      user_id: Number(stored.user_id),
      email: asText(stored.email),
      name: asText(stored.name),
      render_token: asText(stored.render_token),
      remote_cookie: decrypted(asText(stored.remote_cookie), keyStore),
      signed_in_at: asText(stored.signed_in_at),
    };
  } catch (error) {
    if (codeOf(error) !== 'ENOENT') console.error(`[Desktop Session] ${messageOf(error)}`);
    return null;
  }
}

export function writeDesktopSession(session: DesktopSession, keyStore?: KeyStore): void {
  const stored = { ...session, remote_cookie: encrypted(session.remote_cookie, keyStore) };
  replaceFileSync(sessionFile(), JSON.stringify(stored, null, 2), { secret: true });
}

export function clearDesktopSession(): void {
  rmSync(sessionFile(), { force: true });
}

function encrypted(cookie: string, keyStore?: KeyStore): string {
  return cookie && keyStore?.available() ? keyStore.encrypt(cookie).toString('base64') : '';
}

function decrypted(stored: string, keyStore?: KeyStore): string {
  if (!stored || !keyStore?.available()) return '';
  try {
    return keyStore.decrypt(Buffer.from(stored, 'base64'));
  } catch {
    return '';
  }
}
