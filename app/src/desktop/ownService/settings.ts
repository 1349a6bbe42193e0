import { randomBytes, X509Certificate } from 'node:crypto';
import { mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '../../utils/errors.ts';
import { isFile, replaceFileSync, setAside } from '../../utils/files/onDisk.ts';
import { drawTlsIdentity, type TlsIdentity } from './certificate.ts';

const RENEW_MS = 30 * 24 * 60 * 60 * 1000;

/** Drawn at the first start and kept for the owner alone. */
interface OwnServiceSettings extends TlsIdentity {
  port?: number;
  jwtSecret: string;
  sessionSecret: string;
}

const folder = process.env.TORVA_HOSTED_DATA ?? '';
const file = join(folder, 'service.json');
const drawSecret = () => randomBytes(48).toString('base64url');

export const settings: OwnServiceSettings = readSettings();
// The server reads them from its environment, as on any other machine.
Object.assign(process.env, { JWT_SECRET: settings.jwtSecret, SESSION_SECRET: settings.sessionSecret });

/** The first one stays, also when it is busy for once: addresses that people have copied name it. */
export function keepPort(port: number): void {
  if (settings.port === undefined) save({ ...settings, port });
}

function readSettings(): OwnServiceSettings {
  const stored = storedSettings();
  if (stored && stored.validTo - Date.now() > RENEW_MS) return stored.settings;
  const secrets = stored?.settings ?? { jwtSecret: drawSecret(), sessionSecret: drawSecret() };
  return save({ ...secrets, ...drawTlsIdentity() });
}

function storedSettings(): { settings: OwnServiceSettings; validTo: number } | null {
  if (!isFile(file)) return null;
  const text = readFileSync(file, 'utf8');
  try {
    const settings: OwnServiceSettings = JSON.parse(text);
    return { settings, validTo: Date.parse(new X509Certificate(settings.certificate).validTo) };
  } catch (error) {
    // a power cut may have left half of it
    console.error(`[Desktop] People sign in anew: ${file} is kept as ${setAside(file)}, as ${messageOf(error)}`);
    return null;
  }
}

function save(changed: OwnServiceSettings): OwnServiceSettings {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  replaceFileSync(file, JSON.stringify(changed, null, 2), { secret: true });
  return changed;
}
