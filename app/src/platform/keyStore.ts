import { execFile } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { readFile, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { seal, unseal } from '../utils/secrets/cipher.ts';
import type { KeyStore } from './DesktopPlatform.ts';

const SERVICE = 'Torva Graphics';
const ACCOUNT = 'desktop key';
const KEY_BYTES = 32;
/** Long enough to unlock a key ring by hand. */
const KEY_RING_PATIENCE_MS = 20_000;

/** Where the system keeps one secret of ours, as hexadecimal digits. */
interface Safe {
  /** Null when it was never written; fails when the safe stays shut. */
  read(): Promise<string | null>;
  write(secret: string): Promise<unknown>;
}

/**
 * One key lies in the system's own store and encrypts everything else. Without such a store nothing is kept, which
 * `available` tells.
 */
export async function openKeyStore(folder: string): Promise<KeyStore> {
  const key = await findKey(safeOfSystem(folder)).catch(() => null);
  const need = () => {
    if (key) return key;
    throw new Error('This computer has no key store');
  };
  return {
    available: () => key !== null,
    encrypt: (text) => seal(text, need()),
    decrypt: (sealed) => unseal(sealed, need()),
  };
}

/** The key, drawn at the first start. It counts only when the store gives it back. */
async function findKey(safe: Safe): Promise<Buffer | null> {
  if ((await safe.read()) === null) await safe.write(randomBytes(KEY_BYTES).toString('hex'));
  const key = Buffer.from((await safe.read())?.trim() ?? '', 'hex');
  return key.length === KEY_BYTES ? key : null;
}

function safeOfSystem(folder: string): Safe {
  if (process.platform === 'darwin') return macKeychain;
  if (process.platform === 'win32') return windowsDataProtection(path.join(folder, 'desktop-key.bin'));
  return secretService;
}

/** The secret goes in by the input, never as an argument that other users could see. */
function run(program: string, args: string[], input = ''): Promise<string> {
  return new Promise((resolve, reject) => {
    const child = execFile(program, args, { timeout: KEY_RING_PATIENCE_MS }, (error, output, complaint) =>
      error ? reject(Object.assign(error, { complaint })) : resolve(output),
    );
    child.stdin?.on('error', () => {}).end(input);
  });
}

type Failure = Error & { code?: number | string; complaint?: string };

const unless = (isMissing: (failure: Failure) => boolean) => (failure: Failure) => {
  if (isMissing(failure)) return null;
  throw failure;
};

const secretService: Safe = {
  read: () =>
    run('secret-tool', ['lookup', 'service', SERVICE, 'account', ACCOUNT]).catch(
      unless(({ code, complaint }) => code === 1 && !complaint),
    ),
  write: (secret) =>
    run('secret-tool', ['store', `--label=${SERVICE}`, 'service', SERVICE, 'account', ACCOUNT], secret),
};

const macKeychain: Safe = {
  read: () =>
    run('security', ['find-generic-password', '-s', SERVICE, '-a', ACCOUNT, '-w']).catch(
      unless(({ code }) => code === 44),
    ),
  write: (secret) => run('security', ['-i'], `add-generic-password -U -s "${SERVICE}" -a "${ACCOUNT}" -w ${secret}\n`),
};

/** Windows keeps no secrets itself, but seals them for this user. */
function windowsDataProtection(file: string): Safe {
  const convert = (operation: 'Protect' | 'Unprotect', base64: string) =>
    run(
      'powershell',
      [
        '-NoProfile',
        '-Command',
        `Add-Type -AssemblyName System.Security
        $bytes = [Convert]::FromBase64String([Console]::In.ReadToEnd())
        $result = [Security.Cryptography.ProtectedData]::${operation}($bytes, $null, 'CurrentUser')
        [Console]::Write([Convert]::ToBase64String($result))`,
      ],
      base64,
    );
  return {
    read: async () => {
      const sealed = await readFile(file, 'utf8').catch(unless(({ code }) => code === 'ENOENT'));
      return sealed && Buffer.from(await convert('Unprotect', sealed), 'base64').toString();
    },
    write: async (secret) => writeFile(file, await convert('Protect', Buffer.from(secret).toString('base64'))),
  };
}
