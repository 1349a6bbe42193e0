import { randomBytes } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { basename } from 'node:path';
import { codeOf, messageOf } from '../errors.ts';
import { seal, unseal } from './cipher.ts';
import { drawKeyFile } from './drawKeyFile.ts';

const PREFIX = 'torva-sealed:1:';
const KEY_BYTES = 32;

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
    return PREFIX + seal(secret, this.readKey()).toString('base64');
  }

  /** The credential behind a stored text; one that was stored in the clear before is given as it is. */
  open(stored: string): string {
    if (!this.isSealed(stored)) return stored;
    const [sealed, key] = [Buffer.from(stored.slice(PREFIX.length), 'base64'), this.readKey()];
    try {
      return unseal(sealed, key);
    } catch (cause) {
      throw new Error(`${basename(this.keyFile)} is not the key that they were sealed with`, { cause });
    }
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
    this.key ??= readKeyFile(this.keyFile) ?? newKey(this.keyFile);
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

function newKey(path: string): Buffer {
  drawKeyFile(path, randomBytes(KEY_BYTES));
  return readKeyFile(path)!;
}
