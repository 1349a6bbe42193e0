import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { linkSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { codeOf, messageOf } from './errors.ts';

const PREFIX = 'torva-sealed:1:';
const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

/** A table with credentials. */
interface StoredSecrets {
  withSecret(): { id: number; secret: string }[];
  replaceSecret(id: number, sealed: string): void;
}

/**
 * Encrypts the credentials that the server has to use again (AES-256-GCM). The key lies in a file of its own that
 * only its owner reads, and is drawn when the first credential is sealed.
 */
export class CredentialVault {
  private key?: Buffer;

  constructor(private readonly keyFile: string) {}

  isSealed(stored: string): boolean {
    return stored.startsWith(PREFIX);
  }

  seal(secret: string): string {
    const nonce = randomBytes(NONCE_BYTES);
    const cipher = createCipheriv('aes-256-gcm', this.readKey(), nonce);
    const sealed = Buffer.concat([cipher.update(secret, 'utf8'), cipher.final()]);
    return PREFIX + Buffer.concat([nonce, cipher.getAuthTag(), sealed]).toString('base64');
  }

  /** The credential behind a stored text; one that was stored in the clear before is given as it is. */
  open(stored: string): string {
    if (!this.isSealed(stored)) return stored;
    const bytes = Buffer.from(stored.slice(PREFIX.length), 'base64');
    const decipher = createDecipheriv('aes-256-gcm', this.readKey(), bytes.subarray(0, NONCE_BYTES), {
      authTagLength: TAG_BYTES,
    });
    decipher.setAuthTag(bytes.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES));
    return decipher.update(bytes.subarray(NONCE_BYTES + TAG_BYTES), undefined, 'utf8') + decipher.final('utf8');
  }

  /** Encrypts what an older version stored in the clear. */
  sealOlder(stored: StoredSecrets, what: string): void {
    try {
      for (const { id, secret } of stored.withSecret()) {
        if (secret && !this.isSealed(secret)) stored.replaceSecret(id, this.seal(secret));
      }
    } catch (error) {
      console.warn(`[CredentialVault] Older credentials of ${what} stay unencrypted: ${messageOf(error)}`);
    }
  }

  private readKey(): Buffer {
    this.key ??= readKeyFile(this.keyFile) ?? drawKeyFile(this.keyFile);
    return this.key;
  }
}

function readKeyFile(path: string): Buffer | undefined {
  try {
    const key = readFileSync(path);
    // A new key in its place would make every stored credential unreadable for good.
    if (key.length !== KEY_BYTES) throw new Error(`The credential key ${path} is damaged`);
    return key;
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return undefined;
    throw error;
  }
}

/** Of two processes that draw a key at once, both use the one that was placed first. */
function drawKeyFile(path: string): Buffer {
  mkdirSync(dirname(path), { recursive: true });
  const drawn = `${path}.${randomBytes(6).toString('hex')}.tmp`;
  writeFileSync(drawn, randomBytes(KEY_BYTES), { mode: 0o600, flag: 'wx' });
  try {
    linkSync(drawn, path);
  } catch (error) {
    if (codeOf(error) !== 'EEXIST') throw error;
  } finally {
    rmSync(drawn, { force: true });
  }
  return readKeyFile(path)!;
}
