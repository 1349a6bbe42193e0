/*
 * Turns failed requests into answers that an operator can act on. The transport tags an error with
 * its device; later the same error object is read here to choose the status, code and hint.
 * Failures that don't come from the network give null, and the text for the operator then falls
 * back to the error's own words.
 */
import { isIPv4 } from 'node:net';
import { codeOf, toldOf } from '../../utils/errors.ts';
import { normalizeSourceType, type SourceType } from './sourceTypes.ts';

/** What a failed request remembers of the device that it was meant for. */
export interface DeviceTags {
  tricasterTarget: string;
  tricasterHost: string;
  tricasterPrivateHost: boolean;
  connectionSourceType: SourceType;
}

/**
 * Writes the tags onto the error itself, so its name and cause survive: the diagnosis below
 * depends on both. Anything that isn't an Error is wrapped first.
 */
export function taggedFor(error: unknown, url: URL, connectionSourceType: SourceType): Error {
  const tags: DeviceTags = {
    tricasterTarget: url.href,
    tricasterHost: url.hostname,
    tricasterPrivateHost: isPrivateNetworkHost(url.hostname),
    connectionSourceType,
  };
  return Object.assign(error instanceof Error ? error : new Error(String(error)), tags);
}

/** The answer for a device that can't be reached, with a hint for the operator. */
export interface NetworkDiagnostic {
  status: number;
  body: { success: false; code: string; error: string; hint: string; host: string };
}

const UNREACHED_CODES = ['ENETUNREACH', 'EHOSTUNREACH', 'ECONNREFUSED'];
const NETWORK_CODES = [...UNREACHED_CODES, 'ETIMEDOUT'];
/**
 * The dot after each group makes it match whole numbers: 172.16 to 172.31 and 100.64 to 100.127
 * are inside, 172.32 and 100.128 are not. Loopback addresses aren't in it.
 */
const PRIVATE_IPV4 = /^(10\.|192\.168\.|169\.254\.|172\.(1[6-9]|2\d|3[01])\.|100\.(6[4-9]|[7-9]\d|1[01]\d|12[0-7])\.)/;

/** Whether only its own network reaches a host. */
export function isPrivateNetworkHost(host: string): boolean {
  // A URL keeps the brackets around an IPv6 host, so '[fd00::1]' must lose them before it is
  // compared.
  const name = host
    .trim()
    .toLowerCase()
    .replace(/^\[|\]$/g, '');
  if (!name) return false;
  if (isIPv4(name)) return PRIVATE_IPV4.test(name);
  // Must come before the rule for names without a dot, or '2001:db8::1' would count as private.
  if (name.includes(':')) return name === '::1' || /^(f[cd]|fe80:)/.test(name);
  return name === 'localhost' || name.endsWith('.local') || !name.includes('.');
}

/**
 * The cause goes first because fetch wraps the network's error in one of its own.
 */
const networkCodeOf = (error: Error) => codeOf(error.cause) ?? codeOf(error) ?? '';

/** Nobody took the request; after any other failure the device may have carried it out. */
export const neverArrived = (error: Error): boolean => UNREACHED_CODES.includes(networkCodeOf(error));

export function buildTricasterNetworkDiagnostic(error: unknown): NetworkDiagnostic | null {
  if (!(error instanceof Error)) return null;
  const timedOut = error.name === 'TimeoutError' || error.name === 'AbortError';
  const failed = error.message === 'fetch failed' || NETWORK_CODES.includes(networkCodeOf(error));
  if (!timedOut && !failed) return null;
  // An error without tags still gets an answer: with an empty host, and named as a TriCaster.
  const { tricasterHost: host = '', tricasterPrivateHost, connectionSourceType } = error as Partial<DeviceTags> & Error;
  const type = normalizeSourceType(connectionSourceType);
  const prefix = type === 'media_server' ? 'MEDIA_SERVER' : 'TRICASTER';
  const label = { media_server: 'Media Server', record_library: 'Record library' }[type as string] ?? 'TriCaster';
  const status = timedOut ? 504 : 502;
  // This code takes the place of the timeout and unreachable ones, so only the status, 504 or 502,
  // still tells them apart.
  if (tricasterPrivateHost && process.env.NODE_ENV === 'production') {
    const code = `${prefix}_PRIVATE_NETWORK_UNREACHABLE`;
    const told = `Torva production server cannot reach this private ${label} address.`;
    const hint = `${label} is on a local network, so production Torva cannot reach it server-side. Use the browser local mode with an HTTPS/CORS endpoint, or connect production to that network.`;
    return { status, body: { success: false, code, error: told, hint, host } };
  }
  const told = timedOut ? `${label} request timed out` : `${label} is unreachable from the Torva server`;
  const hint = `Check that the ${label} URL is correct and reachable from the machine running Torva.`;
  return {
    status,
    body: { success: false, code: `${prefix}_${timedOut ? 'TIMEOUT' : 'UNREACHABLE'}`, error: told, hint, host },
  };
}

/** What an operator reads of a failure, whatever the HTTP client calls it. */
export const failureText = (error: unknown): string =>
  buildTricasterNetworkDiagnostic(error)?.body.error ?? toldOf(error);
