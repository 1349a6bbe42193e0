import { NO_SESSION } from '../../shared/session.ts';

/** What helps whoever was signed in for too long, without a loss. */
const SIGNED_OUT = 'You are signed out. Sign in again in another tab, then go on here.';

/** A refused or failed request, with the server's own words. */
export class ApiError extends Error {
  constructor(
    message: string,
    readonly status: number,
    /** The whole answer, when there was one. */
    readonly answer: unknown = null,
  ) {
    super(message === NO_SESSION ? SIGNED_OUT : message);
  }
}

interface Request {
  method?: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';
  body?: unknown;
  headers?: Record<string, string>;
  timeout?: number;
  /** Ends it before that. */
  signal?: AbortSignal;
  /** It arrives also when the page closes meanwhile; for small bodies. */
  keepalive?: boolean;
  cache?: RequestCache;
}

/** One request to the own server: JSON in, JSON out. A form goes as it is. */
export async function request<T>(
  path: string,
  { method, body, headers = {}, timeout = 15_000, signal, keepalive = false, cache }: Request = {},
): Promise<T> {
  const form = body instanceof FormData;
  const response = await fetch(path, {
    method: method ?? (body === undefined ? 'GET' : 'POST'),
    headers: body === undefined || form ? headers : { 'Content-Type': 'application/json', ...headers },
    body: form ? body : body === undefined ? null : JSON.stringify(body),
    keepalive,
    cache,
    signal: signal ? AbortSignal.any([signal, AbortSignal.timeout(timeout)]) : AbortSignal.timeout(timeout),
  }).catch((cause) => {
    throw new ApiError(cause?.name === 'TimeoutError' ? 'The server did not answer' : 'The server is away', 0);
  });
  const answer = await response.json().catch(() => null);
  if (!response.ok) {
    const words = answer?.error ?? answer?.message ?? `The server answered ${response.status}`;
    throw new ApiError(words, response.status, answer);
  }
  return answer as T;
}

export const get = <T>(path: string) => request<T>(path);
export const post = <T = unknown>(path: string, body: unknown = {}) => request<T>(path, { body });
export const put = <T = unknown>(path: string, body: unknown = {}) => request<T>(path, { method: 'PUT', body });
export const remove = <T = unknown>(path: string) => request<T>(path, { method: 'DELETE' });

export function upload<T>(path: string, fields: Record<string, string | File>): Promise<T> {
  const form = new FormData();
  for (const [name, value] of Object.entries(fields)) form.append(name, value);
  return request<T>(path, { body: form, timeout: 120_000 });
}

export const wordsOf = (error: unknown) => (error instanceof Error ? error.message : String(error));
