import { randomBytes } from 'node:crypto';
import { linkSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { codeOf } from '../errors.ts';

/**
 * Places a new key that only its owner reads; nobody ever finds half of one. False when another process was faster: its
 * key is the one to use.
 */
export function drawKeyFile(path: string, key: Buffer | string): boolean {
  mkdirSync(dirname(path), { recursive: true });
  const drawn = `${path}.${randomBytes(6).toString('hex')}.tmp`;
  writeFileSync(drawn, key, { mode: 0o600, flag: 'wx' });
  try {
    linkSync(drawn, path);
    return true;
  } catch (error) {
    if (codeOf(error) !== 'EEXIST') throw error;
    return false;
  } finally {
    rmSync(drawn, { force: true });
  }
}
