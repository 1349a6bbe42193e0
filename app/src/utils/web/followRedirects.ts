import { type Dispatcher, fetch, type Response } from 'undici';
import { REDIRECTS } from './fetchDirectly.ts';

export interface OutgoingRequest {
  method?: string;
  headers: Record<string, string>;
  /** Headers that only the first address may see. */
  secrets?: Record<string, string>;
  /** What comes piece by piece can't be sent again: a redirect ends it. */
  body?: string | Buffer | AsyncIterable<Uint8Array>;
  signal: AbortSignal;
  dispatcher?: Dispatcher;
}

const MOST_REDIRECTS = 20;

export const isStream = (body: OutgoingRequest['body']): body is AsyncIterable<Uint8Array> =>
  typeof body === 'object' && Symbol.asyncIterator in body;

/** Sends a request and goes where it is sent on to; `check` judges every address before anything reaches it. */
export async function followRedirects(
  start: URL,
  { method = 'GET', headers, secrets = {}, body, signal, dispatcher }: OutgoingRequest,
  check: (location: string, from: URL) => URL,
): Promise<Response> {
  let url = start;
  let request = { method, headers: { ...headers, ...secrets }, ...(body !== undefined && { body }) };
  for (let redirects = 0; redirects <= MOST_REDIRECTS; redirects += 1) {
    const response = await fetch(url, {
      ...request,
      signal,
      // to be able to repeat a body, fetch keeps all of it in memory
      ...(isStream(body) ? { redirect: 'error', duplex: 'half' } : { redirect: 'manual' }),
      ...(dispatcher && { dispatcher }),
    });
    const location = REDIRECTS.includes(response.status) && response.headers.get('location');
    if (!location) return response;
    await response.body?.cancel();
    const next = check(location, url);
    const sent = next.origin === url.origin ? request.headers : headers;
    // Only these two repeat what was asked with its body.
    request = [307, 308].includes(response.status) ? { ...request, headers: sent } : { method: 'GET', headers: sent };
    url = next;
  }
  throw new Error('Too many redirects');
}
