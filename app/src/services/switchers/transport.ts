import { setImmediate } from 'node:timers/promises';
import type { Response } from 'undici';
import { refusal } from '../../utils/errors.ts';
import type { OutgoingRequest } from '../../utils/web/followRedirects.ts';
import { normalizeBaseUrl } from './locations.ts';
import { taggedFor } from './networkDiagnostics.ts';
import { sourceTypeOf } from './sourceTypes.ts';

/** What the transport reads of a connection. */
export interface Device {
  url: string;
  auth?: string | null;
  source_type?: string | null;
  sourceType?: string;
}

export interface DeviceRequest {
  method?: string;
  headers?: Record<string, string>;
  body?: OutgoingRequest['body'];
  /** How long the device may be silent, before its answer and in the middle of it. */
  timeoutMs?: number;
}

export interface TricasterResponse {
  ok: boolean;
  status: number;
  contentType: string;
  /** The answer was longer than the limit; what is here ends at a whole piece. */
  truncated: boolean;
  buffer: Buffer;
  /** Read only when somebody asks for it: large documents go to the parser as they are. */
  readonly text: string;
}

/** Where a question has no time of its own: those to TriCasters have. */
const USUAL_TIMEOUT_MS = 8000;
const MAX_BYTES = 4 * 1024 * 1024;
const REFUSED_HOSTS = ['localhost', '127.0.0.1', '0.0.0.0', '::1', '[::1]', '169.254.169.254'];

export function buildTricasterUrl(address: string, path: string, sourceType: unknown = 'tricaster'): URL {
  const url = new URL(normalizeBaseUrl(address, sourceType));
  const [pathname, query = ''] = splitOnce(path || '/', '?');
  url.pathname = pathname.startsWith('/') ? pathname : `/${pathname}`;
  url.search = query;
  return url;
}

function splitOnce(text: string, separator: string): [string, string?] {
  const at = text.indexOf(separator);
  return at < 0 ? [text] : [text.slice(0, at), text.slice(at + separator.length)];
}

/** Refuses the addresses behind which this computer answers as for its operator. */
export function validateTricasterTarget(address: string | URL): void {
  const host = URL.parse(String(address))?.hostname.toLowerCase();
  if (!host) throw refusal('Invalid URL');
  if (REFUSED_HOSTS.includes(host)) throw refusal('Host is not allowed');
}

export function buildAuthHeaders(credentials: unknown): Record<string, string> {
  const headers = { 'User-Agent': 'Torva/TriCaster' };
  const secret = typeof credentials === 'string' ? credentials.trim() : '';
  if (!secret) return headers;
  return { ...headers, Authorization: authorizationOf(secret) };
}

function authorizationOf(secret: string): string {
  if (/^(basic|bearer)\s/i.test(secret)) return secret;
  return secret.includes(':') ? `Basic ${Buffer.from(secret).toString('base64')}` : `Bearer ${secret}`;
}

/** Asks a device; whoever reads the answer reports each piece to `heard`, or the silence ends the request. */
export async function askDevice(
  device: Device,
  path: string,
  { timeoutMs, headers, body, ...request }: DeviceRequest = {},
): Promise<{ response: Response; heard: () => void; end: () => void; failed: (error: unknown) => Error }> {
  const type = sourceTypeOf(device);
  const url = buildTricasterUrl(device.url, path, type);
  validateTricasterTarget(url);
  const [{ followRedirects, isStream }, { resettingAgent }] = await Promise.all([
    import('../../utils/web/followRedirects.ts'),
    import('../../utils/web/resettingAgent.ts'),
  ]);
  const silence = new AbortController();
  const timer = setTimeout(
    () => silence.abort(new DOMException('The device is silent', 'TimeoutError')),
    timeoutMs || USUAL_TIMEOUT_MS,
  );
  const heard = () => void timer.refresh();
  const failed = (error: unknown) => taggedFor(silence.signal.aborted ? silence.signal.reason : error, url, type);
  const { Authorization, ...own } = { ...buildAuthHeaders(device.auth), ...headers };
  try {
    const response = await followRedirects(
      url,
      {
        ...request,
        ...(body !== undefined && { body: isStream(body) ? reported(body, heard) : body }),
        // This very server is among what a redirect can lead to: it must not take the call for its operator's.
        headers: { ...own, 'Sec-Fetch-Site': 'cross-site' },
        secrets: Authorization ? { Authorization } : {},
        signal: silence.signal,
        dispatcher: resettingAgent,
      },
      checkedRedirect,
    );
    return { response, heard, end: () => clearTimeout(timer), failed };
  } catch (error) {
    clearTimeout(timer);
    throw failed(error);
  }
}

/** A device that still takes what it is sent isn't silent. */
async function* reported(pieces: AsyncIterable<Uint8Array>, heard: () => void): AsyncGenerator<Uint8Array> {
  for await (const piece of pieces) {
    heard();
    yield piece;
  }
}

function checkedRedirect(location: string, from: URL): URL {
  const next = URL.parse(location, from.href);
  if (!next || !['http:', 'https:'].includes(next.protocol)) throw refusal('Invalid URL');
  validateTricasterTarget(next);
  return next;
}

/** One request to a TriCaster or a media server. An answer with an error status is an answer like any other. */
export async function fetchTricaster(
  device: Device,
  path: string,
  { maxBytes, ...request }: DeviceRequest & { maxBytes?: number } = {},
): Promise<TricasterResponse> {
  const { response, heard, end, failed } = await askDevice(device, path, request);
  const pieces: Uint8Array[] = [];
  let bytes = 0;
  let truncated = false;
  try {
    for await (const piece of response.body ?? []) {
      heard();
      bytes += piece.byteLength;
      truncated = bytes > (maxBytes || MAX_BYTES);
      if (truncated) break;
      pieces.push(piece);
      await setImmediate(); // several large answers at once would else keep the outputs waiting
    }
  } catch (error) {
    throw failed(error);
  } finally {
    end();
  }
  const buffer = Buffer.concat(pieces);
  const contentType = response.headers.get('content-type') ?? '';
  const { ok, status } = response;
  return {
    ok,
    status,
    contentType,
    truncated,
    buffer,
    get text() {
      return buffer.toString('utf8');
    },
  };
}

const DETAIL_LENGTH = 300;

/** A device's own words about a refusal, as one line without markup. */
export function formatTricasterResponseDetail(answer: TricasterResponse | null | undefined): string {
  const text = (answer?.text ?? '').slice(0, 100_000);
  return text
    .replace(/<[^<>]*>/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, DETAIL_LENGTH);
}
