/*
 * Finds the secrets for mail credentials, the current one first. A given value wins over the
 * environment, and the key file is used only when both are empty; if that file doesn't exist, a
 * secret is drawn and stored there.
 */
import { randomBytes } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { resolve } from 'node:path';
import { config } from '../../config/index.ts';
import { codeOf } from '../../utils/errors.ts';
import { drawKeyFile } from '../../utils/secrets/drawKeyFile.ts';

const SHORTEST = 32;
/** Stands in the README as an example, so everybody knows it. */
const EXAMPLE = 'write-at-least-32-characters-of-your-own';

/** The secret that credentials are encrypted with now, then the former ones. */
export function resolveCredentialSecrets(given?: string): string[] {
  const current = checked(given || process.env.MAIL_CREDENTIALS_KEY) ?? storedSecret();
  // Entries that are too short, or equal to the current secret, are dropped without an error,
  // unlike a short current one.
  const former = (process.env.MAIL_CREDENTIALS_KEY_PREVIOUS ?? '')
    .split(',')
    .map((secret) => secret.trim())
    .filter((secret) => secret.length >= SHORTEST && secret !== current);
  return [current, ...former];
}

function checked(secret: string | undefined): string | undefined {
  if (secret && (secret.length < SHORTEST || secret === EXAMPLE)) {
    throw new Error(`MAIL_CREDENTIALS_KEY must be a unique secret of at least ${SHORTEST} characters`);
  }
  return secret || undefined;
}

function storedSecret(): string {
  const path = resolve(process.env.MAIL_CREDENTIALS_KEY_FILE || `${config.database.path}.mail-key`);
  // An empty file yields '', which ?? keeps, so it ends in the error below and no new key is drawn
  // over it.
  const secret = readSecret(path) ?? newSecret(path);
  if (secret.length < SHORTEST) throw new Error('Stored mail credential key is invalid');
  return secret;
}

function readSecret(path: string): string | undefined {
  try {
    return readFileSync(path, 'utf8').trim();
  } catch (error) {
    // Only a file that doesn't exist counts as having no key. Other failures, such as denied
    // access, are thrown, so an existing key isn't taken for a missing one.
    if (codeOf(error) === 'ENOENT') return undefined;
    throw error;
  }
}

function newSecret(path: string): string {
  // 48 random bytes make 64 base64url characters, well above SHORTEST.
  if (drawKeyFile(path, randomBytes(48).toString('base64url'))) {
    console.warn(`[Mail] Generated a persistent credential key at ${path}. Back it up with the database.`);
  }
  // Returns what the file holds, not the value drawn above, so a secret that wasn't stored is
  // never used.
  return readSecret(path)!;
}
