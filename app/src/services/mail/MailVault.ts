import { createHash } from 'node:crypto';
import { refusal } from '../../utils/errors.ts';
import { NONCE_BYTES, seal, TAG_BYTES, unseal } from '../../utils/secrets/cipher.ts';

const VERSION = 'v1';
const UNREADABLE = 'Stored mail credentials could not be decrypted';

const keyFrom = (secret: string) => createHash('sha256').update(secret).digest();

/**
 * Encrypts passwords and tokens of senders. It writes with the first secret, and reads what a former one has written as
 * well, so that the secret can be changed.
 */
export class MailVault {
  private readonly keys: Buffer[];

  constructor(secrets: string[]) {
    this.keys = secrets.map(keyFrom);
  }

  encrypt(secret: string | null | undefined): string | null {
    if (!secret) return null;
    const sealed = seal(secret, this.keys[0]!);
    const text = NONCE_BYTES + TAG_BYTES;
    const parts = [sealed.subarray(0, NONCE_BYTES), sealed.subarray(NONCE_BYTES, text), sealed.subarray(text)];
    return [VERSION, ...parts.map((part) => part.toString('base64url'))].join('.');
  }

  decrypt(stored: string | null | undefined): string {
    if (!stored) return '';
    const [version, ...parts] = stored.split('.').slice(0, 4);
    if (version !== VERSION || parts.filter(Boolean).length < 3) throw refusal(UNREADABLE);
    const sealed = Buffer.concat(parts.map((part) => Buffer.from(part, 'base64url')));
    for (const key of this.keys) {
      try {
        return unseal(sealed, key);
      } catch {
        // another of the keys may have written it
      }
    }
    throw refusal(`${UNREADABLE}; check MAIL_CREDENTIALS_KEY_PREVIOUS`);
  }
}
