import type { Dispatcher, Response } from 'undici';
import { formatDateKeyFromDate } from '../../../shared/calendarDays.ts';
import { refusal } from '../../utils/errors.ts';
import { followRedirects } from '../../utils/web/followRedirects.ts';
import { publicDispatcher } from './publicFetch.ts';
import { LocalHostError, refuseLocalHost } from './publicNetwork.ts';

export interface FetchLimits {
  milliseconds: number;
  bytes: number;
  userAgent: string;
}

export const TEST_LIMITS: FetchLimits = { milliseconds: 5000, bytes: 64 * 1024, userAgent: 'Torva/ApiSourceTest' };
export const DATA_LIMITS: FetchLimits = { milliseconds: 8000, bytes: 1024 * 1024, userAgent: 'Torva/ApiSourceFetch' };

export interface SourceAnswer {
  status: number;
  ok: boolean;
  contentType: string;
  body: Buffer;
  truncated: boolean;
}

/** How a fetch reaches its source: connections go through the dispatcher, and no URL may name a refused host. */
export interface Network {
  dispatcher: Dispatcher;
  refuse: (url: URL) => void;
}

const PUBLIC_NETWORK: Network = {
  dispatcher: publicDispatcher,
  refuse: (url) => refuseLocalHost(url),
};

/** Asks a data source for its current data. Whatever it answers, the wait, the memory and the reach are limited. */
export async function fetchSource(
  source: { url: string; key: string | null },
  limits: FetchLimits,
  network = PUBLIC_NETWORK,
): Promise<SourceAnswer> {
  const url = checkedUrl(source.url, network);
  applySvtTablatjanstenDefaults(url);
  const secrets: Record<string, string> = {};
  const key = source.key
    ?.trim()
    .replace(/^bearer /i, '')
    .trim();
  if (key) {
    // The platform's own complaints about both of these quote the secret, and end in the log.
    if (/[^\t\x20-\x7e\x80-\xff]/.test(key)) throw new Error('No header can carry the key of this source');
    secrets.Authorization = `Bearer ${key}`;
    if (!url.searchParams.has('auth')) url.searchParams.set('auth', key);
  }
  const signal = AbortSignal.timeout(limits.milliseconds);
  try {
    const headers = { 'User-Agent': limits.userAgent };
    // The key belongs to the source, not to whom it points at.
    const request = { headers, secrets, signal, dispatcher: network.dispatcher };
    const response = await followRedirects(url, request, (location, from) => checkedUrl(location, network, from));
    const contentType = response.headers.get('content-type') ?? '';
    return { status: response.status, ok: response.ok, contentType, ...(await readBody(response, limits.bytes)) };
  } catch (error) {
    if (signal.aborted) throw refusal('Request timed out', 504);
    throw refersToLocalHost(error) ? hostNotAllowed() : error;
  }
}

function checkedUrl(text: string, network: Network, base?: URL): URL {
  if (!URL.canParse(text, base?.href)) throw refusal('Invalid URL');
  const url = new URL(text, base?.href);
  if (!['http:', 'https:'].includes(url.protocol)) {
    throw refusal('Only http/https URLs are supported');
  }
  try {
    network.refuse(url);
  } catch {
    throw hostNotAllowed();
  }
  if (url.username || url.password) throw new Error('The URL carries a user name or password');
  return url;
}

const hostNotAllowed = () => refusal('Host is not allowed');

function refersToLocalHost(error: unknown): boolean {
  for (let cause = error; cause instanceof Error; cause = cause.cause) {
    if (cause instanceof LocalHostError) return true;
  }
  return false;
}

/** Reads up to the cap, counted after decoding: what goes beyond it is neither kept nor fetched. */
async function readBody(response: Response, cap: number): Promise<{ body: Buffer; truncated: boolean }> {
  const pieces: Uint8Array[] = [];
  let bytes = 0;
  for await (const piece of response.body ?? []) {
    bytes += piece.byteLength;
    if (bytes > cap) return { body: Buffer.concat(pieces), truncated: true };
    pieces.push(piece);
  }
  return { body: Buffer.concat(pieces), truncated: false };
}

/** The Swedish broadcaster's schedule service answers nothing without these. */
export function applySvtTablatjanstenDefaults(url: URL, today = new Date()): void {
  if (!/(^|\.)svt\.se$/.test(url.hostname) || !/^\/tablatjansten\/?$/.test(url.pathname)) return;
  const defaults = { from: formatDateKeyFromDate(today), channels: 'SVT1', format: 'json' };
  for (const [name, value] of Object.entries(defaults)) {
    if (!url.searchParams.has(name)) url.searchParams.set(name, value);
  }
}
