/*
 * Turns a stored connection into checked settings. The credentials are parsed from JSON, then the
 * approval, both addresses and the route lock are tested in turn, and the first that fails is
 * refused. What comes out has lower-case fingerprints, an empty one where none was stored, and
 * optional fields only where they were set.
 */
import type { RecordRoute } from '../../../shared/recordLibrary.ts';
import { refusal } from '../../utils/errors.ts';
import { isRecord, parseJson } from '../../utils/looseValues.ts';
import type { TricasterConnection } from '../switchers/TricasterConnectionService.ts';

/** A record library as it is stored among the media sources. */
export type RecordConnection = Pick<TricasterConnection, 'id' | 'user_id' | 'team_id' | 'url' | 'auth'>;

/** What the credentials of a record library hold beside its address. */
export interface RecordLibrarySettings {
  url: URL;
  username: string;
  password: string;
  /** Of the certificate that was approved; empty when only the system's trust counts. */
  fingerprint: string;
  /** Certificates that this computer trusts pass as well. */
  allowTrustedCertificate: boolean;
  vpnUrl?: string;
  vpnFingerprint?: string;
  lockedRoute?: RecordRoute;
}

const FINGERPRINT = /^[\da-f]{64}$/i;
const INCOMPLETE = 'Record library credentials and certificate approval are required';

export function parseSettings({ url: address, auth }: Pick<RecordConnection, 'url' | 'auth'>): RecordLibrarySettings {
  const stored = parseJson(auth, null);
  // Credentials that don't parse to a record get the same message as incomplete ones.
  if (!isRecord(stored)) throw refusal(INCOMPLETE);
  const { username, password, fingerprint, vpnUrl, vpnFingerprint, lockedRoute } = stored;
  // A second address switches this on, whatever was stored.
  const allowTrustedCertificate = isText(vpnUrl) || stored.allowTrustedCertificate === true;
  // An absent fingerprint passes only where trusted certificates do. A malformed one never passes,
  // not even then.
  const isApproved = isFingerprint(fingerprint) || (allowTrustedCertificate && !fingerprint);
  if (!isText(username) || !username.trim() || !isText(password) || !isApproved) throw refusal(INCOMPLETE);
  const url = checkedAddress(address);
  if (vpnUrl) {
    const second = isText(vpnUrl) ? URL.parse(vpnUrl) : null;
    const isApprovedToo = !vpnFingerprint || isFingerprint(vpnFingerprint);
    if (!second || !isPlainHttps(second) || second.origin === url.origin || !isApprovedToo) {
      throw refusal('Invalid VPN address or certificate approval');
    }
  }
  // Either route can be locked only while there is a second address; with one address there is
  // nothing to choose.
  if (lockedRoute && !(vpnUrl && isRoute(lockedRoute))) throw refusal('Invalid Record broadcast route lock');
  return {
    url,
    username,
    password,
    fingerprint: isText(fingerprint) ? fingerprint.toLowerCase() : '',
    allowTrustedCertificate,
    ...(isText(vpnUrl) && { vpnUrl }),
    ...(isText(vpnFingerprint) && { vpnFingerprint: vpnFingerprint.toLowerCase() }),
    ...(isRoute(lockedRoute) && { lockedRoute }),
  };
}

const isText = (value: unknown): value is string => typeof value === 'string' && value !== '';
const isFingerprint = (value: unknown): value is string => isText(value) && FINGERPRINT.test(value);
const isRoute = (value: unknown): value is RecordRoute => value === 'internal' || value === 'vpn';
const isPlainHttps = ({ protocol, username, password }: URL) => protocol === 'https:' && !username && !password;

export function checkedAddress(address: string): URL {
  // URL.parse gives null for text that is no URL instead of throwing, which leaves the message to
  // the next line.
  const url = URL.parse(address);
  if (!url) throw refusal('Invalid URL');
  if (!isPlainHttps(url)) throw refusal('Record libraries require an HTTPS address without embedded credentials');
  return url;
}
