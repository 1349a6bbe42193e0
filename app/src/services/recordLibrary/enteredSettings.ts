import { refusal } from '../../utils/errors.ts';
import { asText } from '../../utils/looseValues.ts';
import { normalizeBaseUrl } from '../switchers/locations.ts';
import { sourceTypeOf } from '../switchers/sourceTypes.ts';
import type { TricasterConnection } from '../switchers/TricasterConnectionService.ts';
import { validateTricasterTarget } from '../switchers/transport.ts';
import { parseSettings, type RecordLibrarySettings } from './settings.ts';

/** What a page sends of a library beside its name and address. */
export interface EnteredSettings {
  auth?: unknown;
  certificateFingerprint?: unknown;
  vpnUrl?: unknown;
  vpnCertificateFingerprint?: unknown;
}

/** The address of a library in the form that is stored. */
export function libraryAddress(entered: unknown): string {
  const url = normalizeBaseUrl(entered, 'record_library');
  validateTricasterTarget(url);
  return url;
}

/** The settings that are stored as a library's credentials. What wasn't entered stays as it was. */
export function buildRecordLibraryAuth(url: string, entered: EnteredSettings, existing?: TricasterConnection): string {
  const previous = existing && readable(existing);
  const { username, password } = entered.auth ? credentialsIn(asText(entered.auth)) : { ...previous };
  const isSameAddress = existing?.url === url;
  const fingerprint = plain(entered.certificateFingerprint) || (isSameAddress && previous?.fingerprint) || '';
  const vpnUrl = entered.vpnUrl === undefined ? previous?.vpnUrl : secondAddress(asText(entered.vpnUrl).trim());
  const isSameSecond = vpnUrl === previous?.vpnUrl;
  const vpnFingerprint = plain(entered.vpnCertificateFingerprint) || (isSameSecond && previous?.vpnFingerprint) || '';
  const auth = JSON.stringify({ username, password, fingerprint, ...(vpnUrl && { vpnUrl, vpnFingerprint }) });
  parseSettings({ url, auth });
  return auth;
}

/** Settings that can't be read any more are entered anew. */
export function readable(connection: TricasterConnection): RecordLibrarySettings | undefined {
  try {
    return sourceTypeOf(connection) === 'record_library' ? parseSettings(connection) : undefined;
  } catch {
    return undefined;
  }
}

function credentialsIn(text: string): Pick<RecordLibrarySettings, 'username' | 'password'> {
  const at = text.indexOf(':');
  const [username, password] = [text.slice(0, at).trim(), text.slice(at + 1)];
  if (at > 0 && password) return { username, password };
  throw refusal('Enter record library credentials as username:password');
}

const secondAddress = (entered: string) => entered && libraryAddress(entered);
const plain = (fingerprint: unknown) => asText(fingerprint).replaceAll(':', '').trim().toLowerCase();
